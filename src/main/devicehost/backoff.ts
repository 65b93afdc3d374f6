/**
 * A unit that answers slowly is left alone for a while: its registers would turn every read into
 * seconds of waiting, and the other units wait meanwhile.
 */

import { timeouts } from "../capture/functions.ts";
import * as capture from "../capture.ts";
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

/** When a unit was first asked what it is, and until when it is not asked again. */
interface Stranger {
  readonly since: number;
  until: number;
}

/** The units that are not listed yet, since they were asked that in vain. */
const strangers = new Map<number, Stranger>();

/** One that has just started may refuse or hang for so long. */
const STARTING_MS = 5000;
/** If it hangs meanwhile, the others have their turn for so long. */
const TURN_MS = 2000;
/** By then it tells whether it is being written, or it never does. */
const TELLING_MS = 20_000;
/** What takes less holds nobody up. */
const SHORT_MS = 500;
/** All that hang take a fifth of the time together: the other units wait meanwhile. */
const SHARE = 5;

export const areStrangersThere = (): boolean => strangers.size > 0;

const untilOf = (id: number): number => strangers.get(id)?.until ?? 0;

export const isStrangerLeftAlone = (id: number): boolean => performance.now() < untilOf(id);

/** Those that may be asked now: who has not hung yet comes first. */
export const inTurn = (ids: readonly number[]): number[] =>
  ids.filter((id) => !isStrangerLeftAlone(id)).sort((a, b) => untilOf(a) - untilOf(b));

/** Answers which of them have left the bus: what comes under their ids is asked at once. */
export function forgetStrangers(listed: ReadonlySet<number>): number[] {
  const gone = [...strangers.keys()].filter((id) => !listed.has(id));
  for (const id of gone) strangers.delete(id);
  return gone;
}

/**
 * Has `ask` find out what a unit is, told who writes its flash; null when it is not to be listed yet.
 * Where one question after another runs into its time-out, the rest is not asked.
 */
export function askStranger<Found>(
  id: number,
  ask: (writer: ReturnType<typeof capture.flashWriter>) => Found | null,
): Found | null {
  const started = performance.now();
  const stranger = strangers.get(id) ?? { since: started, until: 0 };
  strangers.set(id, stranger);
  if (!capture.canBeMet(id, started - stranger.since >= TELLING_MS)) {
    pause(stranger, started, true);
    return null;
  }
  const before = timeouts.ms;
  const hangs = () => timeouts.ms - before > GIVE_UP_MS;
  const writer = capture.flashWriter(id);
  const check = () => {
    // Nothing reaches a unit that is being written, so nothing is waited for.
    if (!writer && hangs()) throw new Error("the unit hangs");
  };
  let found: Found | null = null;
  try {
    found = capture.checkingEachCall(check, () => ask(writer));
  } catch (failure) {
    if (!hangs()) throw failure;
  }
  if (found) strangers.delete(id);
  else pause(stranger, started, hangs());
  return found;
}

function pause(stranger: Stranger, started: number, hangs: boolean): void {
  const now = performance.now();
  const isStarting = started - stranger.since < STARTING_MS;
  if (!hangs && (isStarting || now - started < SHORT_MS)) return;
  stranger.until = isStarting ? now + TURN_MS : started + SHARE * strangers.size * (now - started);
}
