/**
 * When the host may turn to the next unit of its own accord. Each reading keeps its one thread for
 * some tenths of a second, and the units for longer yet: what a user waits for, and what counts on
 * milliseconds, comes first.
 */

import { setImmediate as giveWay, setTimeout as sleep } from "node:timers/promises";

const LOOK_MS = 2;
/** A click is often several calls in a row. */
const AFTER_CALL_MS = 50;
/** Some pages ask all the time. */
const CALLS_MS = 250;
/** What takes longer is a disk that sleeps, or a server that is not there. */
const HOLD_MS = 1000;
/** Not for long: the application ends a host that it hears no reading from. */
const OVERDUE_MS = 1000;

let answeredAt = -Infinity;
/** Since when a turn is waited for. */
let waitingSince: number | null = null;
/** Holds that have not ended, and whether one of them has begun. */
let holds = 0;
let isHeld = false;
let isOver = false;

export function callAnswered(): void {
  answeredAt = performance.now();
}

/** The host ends: nothing begins any more that waits here. */
export function endTurns(): void {
  isOver = true;
}

/** Ends when it is the next unit's turn. */
export async function turn(): Promise<void> {
  waitingSince = performance.now();
  // Calls that have come are served meanwhile.
  await giveWay();
  while (isOver || isHeld || (!isOverdue() && (holds > 0 || isAsked(waitingSince)))) {
    await sleep(LOOK_MS);
  }
  waitingSince = null;
}

const isOverdue = () => waitingSince !== null && performance.now() - waitingSince >= OVERDUE_MS;

function isAsked(since: number): boolean {
  const now = performance.now();
  return now - answeredAt < AFTER_CALL_MS && now - since < CALLS_MS;
}

let lastHold: Promise<unknown> = Promise.resolve();

/**
 * Does what no reading may delay. One such piece of work follows another, and only between two of
 * them does a reading that has waited for long come in.
 */
export function withoutReadings<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  holds++;
  const begun = lastHold.then(async () => {
    while (isOver || isOverdue()) await sleep(LOOK_MS);
    isHeld = true;
  });
  const answer = begun.then(work);
  const limit = begun.then(() => sleep(HOLD_MS, undefined, { ref: false }));
  lastHold = Promise.race([answer, limit])
    .catch(() => {})
    // What follows from the answer belongs to it.
    .then(() => giveWay())
    .finally(() => {
      holds--;
      isHeld = false;
    });
  return answer;
}
