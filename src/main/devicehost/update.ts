/** Writes to a unit's flash. The library does them on its own; nothing here may cut one off. */

import { setTimeout as sleep } from "node:timers/promises";
import * as flashwrite from "../../core/flashwrite.ts";
import { RESULT } from "../../core/shared/results.ts";
import type { UpdateProgress } from "../../core/shared/unitrecords.ts";
import * as capture from "../capture.ts";
import { type UnitEntry, units } from "./entry.ts";

/** A firmware update that was started here, until somebody is told how it ended. */
export interface FirmwareUpdate {
  /** The window last asked for its progress, ms. */
  askedAt: number;
  ended?: UpdateProgress;
}

/** After so long without a question, the window that started the update may be gone. */
const UNASKED_MS = 5000;

export async function startUpdate(
  entry: UnitEntry,
  handle: number,
  path: string,
  kind: number,
): Promise<boolean> {
  if (!(await flashwrite.startUpdate(handle, path, kind))) return false;
  entry.update = { askedAt: performance.now() };
  return true;
}

/** What the window is told; the end is kept for it when nobody asked at that time. */
export function updateProgress(entry: UnitEntry, handle: number): UpdateProgress | null {
  if (entry.update) entry.update.askedAt = performance.now();
  const progress = entry.update?.ended ?? flashwrite.updateProgress(handle);
  if (progress?.ret !== RESULT.AGAIN) entry.update = undefined;
  return progress;
}

/** Asks in the place of a window that has stopped asking: the unit would else stay locked for good. */
export function followUpdate({ update, ddHandle, info }: UnitEntry, patienceMs = UNASKED_MS): void {
  if (!update || update.ended || performance.now() - update.askedAt < patienceMs) return;
  const progress = flashwrite.updateProgress(ddHandle ?? info.id);
  if (progress && progress.ret !== RESULT.AGAIN) update.ended = progress;
}

const POLL_MS = 250;

/** Completes when this process writes no unit's flash any more, or the time is up. */
export async function writesEnded(limitMs: number): Promise<void> {
  const deadline = performance.now() + limitMs;
  const isWriting = (entry: UnitEntry) => {
    followUpdate(entry, 0);
    return capture.flashWriter(entry.info.id) === "here";
  };
  while (performance.now() < deadline && [...units.values()].some(isWriting)) {
    await sleep(POLL_MS);
  }
}
