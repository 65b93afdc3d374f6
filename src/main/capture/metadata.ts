/** What capture files carry beside the frames: texts, statistics, the detector's records. */

import { flag } from "./convert.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";

/** An absent text is left to the library, which fills in what it can read from the unit. */
export interface CaptureMetadata {
  /** 0 lets the library decide from the unit's features. */
  fcsLen?: number;
  /** bit/s */
  speedA?: number;
  speedB?: number;
  hardware?: string;
  os?: string;
  application?: string;
  comment?: string;
  clock?: string;
  portA?: string;
  portB?: string;
  filter?: string;
}

/** One second's figures of both ports. */
export type CaptureStats = RecordOf<"KelvaneApiCaptureStats">;

export interface CaptureMicroburst {
  enabled: boolean;
  records: number;
  dropped: number;
  resyncs: number;
  pending: number;
}

/** Holds for every file opened afterwards, so it goes before the start of a capture. */
export function captureMetadataSet(id: number, metadata: CaptureMetadata): boolean {
  const record = {
    fcsLen: (metadata.fcsLen ?? 0) | 0,
    speedBps: [metadata.speedA ?? 0, metadata.speedB ?? 0] as [number, number],
    hardware: metadata.hardware ?? "",
    os: metadata.os ?? "",
    application: metadata.application ?? "",
    comment: metadata.comment ?? "",
    clock: metadata.clock ?? "",
    port: [metadata.portA ?? "", metadata.portB ?? ""] as [string, string],
    filter: metadata.filter ?? "",
  };
  const calls = api();
  const set = calls?.captureMetaSetAuto ?? calls?.captureMetaSet;
  return set?.(id, record) === 0;
}

/** Whether capture files carry statistics; they do unless the driver is told otherwise. */
export function captureStatsEnabled(id: number, on: boolean): boolean {
  return api()?.captureStatsEnabled?.(id, flag(on)) === 0;
}

/** Hands over the figures of the last second. The driver copies them and touches no unit. */
export function setCaptureStats(id: number, stats: CaptureStats): boolean {
  return api()?.setCaptureStats?.(id, stats) === 0;
}

/** Answers the library's code, since -5 (cannot) is no refusal; null when the call is missing. */
export function captureMicroburstSet(id: number, on: boolean): number | null {
  return api()?.captureMbSet?.(id, flag(on)) ?? null;
}

export function captureMicroburstGet(id: number): CaptureMicroburst | null {
  const state = blank<"KelvaneApiCaptureMicroburst">();
  try {
    const code = api()?.captureMbGet?.(id, state);
    return code === 0 ? { ...state, enabled: state.enabled !== 0 } : null;
  } catch {
    return null;
  }
}
