/**
 * Writes to a unit's flash, for every program alike: from the start to the end of one, no other call
 * reaches the unit.
 */

import * as capture from "../main/capture.ts";
import { isTested } from "./basics/testlock.ts";
import { RESULT } from "./shared/results.ts";
import type { UpdateProgress } from "./shared/unitrecords.ts";

/** The library goes on by itself. Whoever starts an update asks for its progress until it ends. */
export async function startUpdate(id: number, file: string, kind: number): Promise<boolean> {
  if (!(await claim(id))) return false;
  const started = capture.firmwareUpdateStart(id, file, kind);
  if (!started) capture.releaseFlash(id);
  return started;
}

export function updateProgress(id: number): UpdateProgress | null {
  const progress = capture.firmwareUpdateProgress(id);
  if (progress?.ret !== RESULT.AGAIN) capture.releaseFlash(id);
  return progress;
}

/** Takes up to two minutes. */
export async function eraseFlash(id: number, flash: capture.Flash): Promise<boolean> {
  if (!(await claim(id))) return false;
  try {
    return await capture.flashErase(id, flash);
  } finally {
    capture.releaseFlash(id);
  }
}

/** A self test could not give the unit its settings back. */
async function claim(id: number): Promise<boolean> {
  return !isTested(capture.macOf(id)) && capture.claimFlash(id);
}
