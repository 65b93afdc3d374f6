/**
 * A unit that answers slowly is left alone for a while: its registers would turn every read into
 * seconds of waiting, and the other units wait meanwhile.
 */

import type { UnitEntry } from "./entry.ts";

export interface Backoff {
  readonly ms: number;
  /** ms since the process began */
  readonly until: number;
}

const SLOW_PASS_MS = 2000;
/** Then the rest is not read: the application takes a host for dead that sends nothing for long. */
export const GIVE_UP_MS = 4000;

const BACKOFF_MS = 5000;
/** Each time in a row that a reading is given up doubles the pause. */
const LONGEST_BACKOFF_MS = 40_000;

/** It answered slowly just now, and is asked only what the user wants of it. */
export const isLeftAlone = ({ backoff }: UnitEntry): boolean =>
  backoff !== undefined && performance.now() < backoff.until;

/** Answers whether the unit is left alone because a reading of it took so long. */
export function backOff(entry: UnitEntry, tookMs: number): boolean {
  if (tookMs <= SLOW_PASS_MS) {
    entry.backoff = undefined;
    return false;
  }
  const last = entry.backoff?.ms ?? BACKOFF_MS / 2;
  const ms = tookMs > GIVE_UP_MS ? Math.min(2 * last, LONGEST_BACKOFF_MS) : BACKOFF_MS;
  entry.backoff = { ms, until: performance.now() + ms };
  return true;
}

/** The unit is read again at once. */
export function endBackoff(entry: UnitEntry): void {
  if (entry.backoff) entry.backoff = { ...entry.backoff, until: 0 };
}
