/**
 * Says when the host may scan for units or read the next one. Both block its only thread for some
 * tenths of a second. So they give way to the calls that a user waits for, and to work that depends
 * on milliseconds.
 */

import { setImmediate as giveWay, setTimeout as sleep } from "node:timers/promises";

const LOOK_MS = 2;
/** A click is often several calls in a row, so readings wait this long for the next one. */
const AFTER_CALL_MS = 50;
/** Some pages make calls all the time. Readings wait for calls no longer than this. */
const CALLS_MS = 250;
/** What takes longer probably waits for a sleeping disk or an absent server, so the readings go on. */
const HOLD_MS = 1000;
/** A reading that has waited for so long comes next: the application ends a host that sends none. */
const OVERDUE_MS = 1000;

let answeredAt = -Infinity;
/** Since when a turn is waited for. */
let waitingSince: number | null = null;
/** How many pieces of work keep the readings off, or wait to do so. */
let holds = 0;
/** Whether one of them keeps the readings off now. */
let isHeld = false;
/** Whether the host is ending. */
let isOver = false;

export function callAnswered(): void {
  answeredAt = performance.now();
}

/** The host ends: neither a reading nor any work that waits here begins after this. */
export function endTurns(): void {
  isOver = true;
}

/** Waits until the host may scan, or read the next unit. */
export async function turn(): Promise<void> {
  waitingSince = performance.now();
  // The calls that have arrived by now are served first.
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
 * Does work that no reading may delay. Such pieces of work run one after the other, and a reading
 * comes between two of them only when it is overdue. When one takes longer than `HOLD_MS`, the next
 * one and the readings go on beside it.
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
    // The caller has time for its next steps with the answer before a reading begins.
    .then(() => giveWay())
    .finally(() => {
      holds--;
      isHeld = false;
    });
  return answer;
}
