/** The library's capture to disk, and which capture runs on a unit at all. */

import type { PerPort } from "../../core/shared/ports.ts";
import type { CaptureState, CaptureStatus } from "../../core/shared/reading.ts";
import { api, onWorker } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";

/** Handed to the library whole, under its own field names. */
export type DiskCaptureConfig = RecordOf<"KelvaneAPIDiskDumpConfigEx">;

export function ddConfigure(id: number, config: DiskCaptureConfig): boolean {
  return api()?.ddSetConfig(id, config) === 0;
}

/**
 * Does not hold this thread: a sleeping disk or a lost share is long in giving the first file. Why a
 * capture will not start stands in the `error` of the next `ddStatus`.
 */
export async function ddStart(id: number): Promise<boolean> {
  return (await onWorker(api()?.ddStart, id)) === 0;
}

export function ddStop(id: number): boolean {
  return api()?.ddStop(id) === 0;
}

/**
 * Stops the capture without holding this thread: what the cache holds is written out first, which
 * takes a slow disk long.
 */
export async function ddFinish(id: number): Promise<boolean> {
  return (await onWorker(api()?.ddStop, id)) === 0;
}

export function ddStatus(id: number): CaptureStatus | null {
  const status = blank<"KelvaneAPIDiskDumpStatus">();
  if (api()?.ddStatus(id, status) !== 0) {
    return null;
  }
  return {
    running: status.CaptureIsRunning,
    highCache: status.HighCacheUsage,
    usedCache: Number(status.UsedCache),
    bytesWritten: Number(status.BytesWritten),
    bytesDropped: Number(status.BytesDropped),
    error: status.ErrorStatus,
    maxCache: Number(status.MaximumCacheSize),
    filesWritten: Number(status.FilesWritten),
  };
}

const KINDS = ["none", "disk", "memory"] as const;

/** The capture that runs on the unit, whichever process started it. */
export function captureState(id: number): CaptureState | null {
  const state = blank<"KelvaneApiCaptureState">();
  try {
    if (api()?.captureState?.(id, state) !== 0) {
      return null;
    }
  } catch {
    return null;
  }
  const kind = KINDS[state.kind] ?? "none";
  return {
    kind,
    running: kind !== "none",
    statsValid: state.statsValid !== 0,
    startMs: milliseconds(state.startNs),
    atMs: milliseconds(state.atNs),
    sync: state.sync,
    received: figures(state.received),
    dropped: figures(state.dropped),
    accepted: figures(state.accepted),
  };
}

/** Stands for a figure that the unit cannot give, in what the library answers and in what it is told. */
export const NO_FIGURE = 0xffff_ffff_ffff_ffffn;

function figures([a, b]: PerPort<number | bigint>): PerPort<number | null> {
  return [a === NO_FIGURE ? null : Number(a), b === NO_FIGURE ? null : Number(b)];
}

function milliseconds(nanoseconds: number | bigint): number | null {
  return Number(nanoseconds) === 0 ? null : Math.round(Number(nanoseconds) / 1_000_000);
}
