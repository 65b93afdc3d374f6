/**
 * How far the writing of a unit's flash is. Whoever takes a refused question for its end would end it
 * with the program that writes, or ask the unit what breaks it.
 */

import { RESULT } from "../../core/shared/results.ts";
import type { UpdateProgress } from "../../core/shared/unitrecords.ts";
import type { Functions } from "./functions.ts";
import { patience } from "./refusals.ts";

/** No longer: a unit may go on refusing the question after a write that failed. */
const REFUSED_MS = 5000;

/** The writes under way, by the unit's id, as far as the unit last said. */
const writes = new Map<number, { progress: number; hasFailed: (isRefused: boolean) => boolean }>();

export function writeGoesOn(id: number, progress: number): void {
  writes.set(id, { progress, hasFailed: patience(REFUSED_MS) });
}

export const forgetWrite = (id: number) => writes.delete(id);

export function writeProgress(id: number, ask: Functions["fwUpdateProgress"]): UpdateProgress {
  const shown: [number] = [0];
  const ret = ask(id, shown);
  const write = writes.get(id);
  if (ret === RESULT.FAILED && write && !write.hasFailed(true)) {
    return { ret: RESULT.AGAIN, progress: write.progress };
  }
  if (ret === RESULT.AGAIN) writeGoesOn(id, shown[0]);
  else forgetWrite(id);
  return { ret, progress: shown[0] };
}
