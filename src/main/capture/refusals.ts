/**
 * A unit refuses a single call now and then. That is neither a "no" nor the end of anything: who decides
 * by the answer asks again. Every other code counts at once, "unsupported" for good.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { RESULT } from "../../core/shared/results.ts";
import { last, TIMEOUT_MS } from "./functions.ts";

/** Whether the call that was made last was refused. */
export const wasRefused = (): boolean => last.code === RESULT.FAILED;

/** Whether that took as long as a time-out. */
export const hasTimedOut = (): boolean => wasRefused() && last.ms >= TIMEOUT_MS;

const TRIES = 3;

/** How many answers `insist` has come back without. */
export const unanswered = { count: 0 };

let isHurried = false;

/** For work that all others wait for. */
export function hurried<Answer>(work: () => Answer): Answer {
  const before = isHurried;
  isHurried = true;
  try {
    return work();
  } finally {
    isHurried = before;
  }
}

/** The units whose last answer was a time-out, however the tries before it ended. */
const hanging = new Set<unknown>();

/** For how many ms the unit that was called last may refuse a call before it is not made again. */
const limit = () => (isHurried || hanging.has(last.unit) ? TIMEOUT_MS : Infinity);

/**
 * The answer of a call that is made again, at once, while it is refused: three times in all. Where all
 * others wait, and on a unit that hangs, it is not made again once that has taken as long as a time-out.
 * A call without a code has a sign of refusal of its own.
 */
export function insist<Answer>(
  call: () => Answer,
  isRefused: (answer: Answer) => boolean = wasRefused,
  limitMs?: number,
): Answer {
  let answer = call();
  let keptMs = last.ms;
  for (let tries = 1; tries < TRIES && isRefused(answer); tries += 1) {
    if (keptMs >= (limitMs ?? limit())) break;
    answer = call();
    keptMs += last.ms;
  }
  if (isRefused(answer)) unanswered.count += 1;
  if (isRefused(answer) && last.ms >= TIMEOUT_MS) hanging.add(last.unit);
  else hanging.delete(last.unit);
  return answer;
}

/** The same call, made so wherever it is called. */
export const insisting =
  <Args extends unknown[], Answer>(call: (...args: Args) => Answer) =>
  (...args: Args): Answer =>
    insist(() => call(...args));

/**
 * For a question that is asked over and over. Told of each answer whether it was a refusal, it says
 * whether that has stood for so long that it counts.
 */
export function patience(ms: number): (isRefused: boolean) => boolean {
  let since: number | undefined;
  return (isRefused) => {
    since = isRefused ? (since ?? performance.now()) : undefined;
    return since !== undefined && performance.now() - since >= ms;
  };
}

const REFUSED_MS = 2000;
const AGAIN_MS = 100;

/** The answer of a call that is made again while it is refused, for two seconds: what it decides lasts. */
export async function persist<Answer>(call: () => Answer | Promise<Answer>): Promise<Answer> {
  const isFinal = patience(REFUSED_MS);
  for (;;) {
    const called = call();
    // While one waits, others make calls that are not refused.
    const answer = called instanceof Promise ? await called : called;
    if (answer || !wasRefused() || isFinal(true)) return answer;
    await sleep(AGAIN_MS);
  }
}
