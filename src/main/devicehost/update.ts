/** Writes to a unit's flash. The library does them on its own; nothing here may cut one off. */

import { setTimeout as sleep } from "node:timers/promises";
import { RESULT } from "../../core/shared/results.ts";
import type { UpdateProgress } from "../../core/shared/unitrecords.ts";
import * as capture from "../capture.ts";
import { type UnitEntry, units } from "./entry.ts";

/** After so long without a question, the window that started the update may be gone. */
const UNASKED_MS = 5000;

export function startUpdate(entry: UnitEntry, handle: number, path: string, kind: number): boolean {
  if (!capture.firmwareUpdateStart(handle, path, kind)) return false;
  entry.updating = true;
  entry.updatingSince = performance.now();
  entry.updateAskedAt = performance.now();
  entry.updateEnded = undefined;
  return true;
}

/** What the window is told; the end is kept for it when nobody asked at that time. */
export function updateProgress(entry: UnitEntry, handle: number): UpdateProgress | null {
  entry.updateAskedAt = performance.now();
  const ended = entry.updateEnded;
  entry.updateEnded = undefined;
  return ended ?? askProgress(entry, handle);
}

function askProgress(entry: UnitEntry, handle: number): UpdateProgress | null {
  const answer = capture.firmwareUpdateProgress(handle);
  if (answer && answer.ret !== RESULT.AGAIN) entry.updating = false;
  return answer;
}

/**
 * Asks in the place of a window that has stopped asking: the unit would else stay locked for good.
 * Answers whether the update has ended.
 */
export function followUpdate(entry: UnitEntry): boolean {
  if (performance.now() - (entry.updateAskedAt ?? 0) < UNASKED_MS) return false;
  const answer = askProgress(entry, entry.ddHandle ?? entry.info.id);
  if (entry.updating) return false;
  entry.updateEnded = answer ?? undefined;
  return true;
}

const erasing = new Set<Promise<boolean>>();

/** Takes up to two minutes. */
export async function flashErase(handle: number, flash: capture.Flash): Promise<boolean> {
  const work = capture.flashErase(handle, flash);
  erasing.add(work);
  try {
    return await work;
  } finally {
    erasing.delete(work);
  }
}

const POLL_MS = 250;

/** Completes when no unit's flash is being written any more, or the time is up. */
export async function writesEnded(limitMs: number): Promise<void> {
  const deadline = performance.now() + limitMs;
  const isWriting = (entry: UnitEntry) => {
    if (entry.updating) askProgress(entry, entry.ddHandle ?? entry.info.id);
    return entry.updating;
  };
  while (
    performance.now() < deadline &&
    (erasing.size > 0 || [...units.values()].some(isWriting))
  ) {
    await sleep(POLL_MS);
  }
}
