/**
 * A unit refuses a single call now and then. Such a refusal is neither a "no" nor the end of
 * anything, so whoever decides something by the answer makes the call again. Every other code is an
 * answer and counts at once; "unsupported" holds for good.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { RESULT } from "../../core/shared/results.ts";
import { last, TIMEOUT_MS } from "./functions.ts";

/** Whether the call that was made last was refused. */
export const wasRefused = (): boolean => last.code === RESULT.FAILED;

/** Whether that refusal took as long as a time-out. */
export const hasTimedOut = (): boolean => wasRefused() && last.ms >= TIMEOUT_MS;

const TRIES = 3;

/**
 * How often `insist` gave up with a refusal. A scan compares the count before and after, to see whether a
 * new unit has left a question open.
 */
export const unanswered = { count: 0 };

let isHurried = false;

/** Does work that all units wait for: in it, no call is repeated after a time-out. */
export function hurried<Answer>(work: () => Answer): Answer {
  const before = isHurried;
  isHurried = true;
  try {
    return work();
  } finally {
    isHurried = before;
  }
}

/** The units whose last call through `insist` ended in a time-out. */
const hanging = new Set<unknown>();

/** After how many ms of refusals `insist` gives up, for the unit that was called last. */
const limit = () => (isHurried || hanging.has(last.unit) ? TIMEOUT_MS : Infinity);

/**
 * Makes a call up to three times in a row while the unit refuses it, and answers what came last. In
 * hurried work, and on a unit that hangs, it gives up as soon as the refusals have taken as long as
 * a time-out. `isRefused` takes the place of the usual test for a refusal, and `limitMs` that of the
 * usual time.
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

/** Turns a call into one that insists on its answer. */
export const insisting =
  <Args extends unknown[], Answer>(call: (...args: Args) => Answer) =>
  (...args: Args): Answer =>
    insist(() => call(...args));

/**
 * For a call that is made again and again. The function that this makes is told after each try
 * whether the unit refused it. It answers true once every try has been refused for `ms`
 * milliseconds: only then a refusal counts.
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

/**
 * Makes a call again and again for up to two seconds while the unit refuses it. This is for answers
 * that settle something for a long time, where a wrong one would not be noticed and put right.
 */
export async function persist<Answer>(call: () => Answer | Promise<Answer>): Promise<Answer> {
  const isFinal = patience(REFUSED_MS);
  for (;;) {
    const called = call();
    // An answer that is there already is not awaited: other calls could be made meanwhile, and would
    // replace the code that `wasRefused` reads.
    const answer = called instanceof Promise ? await called : called;
    if (answer || !wasRefused() || isFinal(true)) return answer;
    await sleep(AGAIN_MS);
  }
}
