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

/**
 * The units that are not listed yet, since they were asked in vain what they are: when that was first,
 * and until when they are not asked again.
 */
const strangers = new Map<number, { readonly since: number; until: number }>();

/** One that has just started may refuse for so long, however slowly it does. */
const STARTING_MS = 4000;
/** What takes less holds nobody up. */
const SHORT_MS = 500;
/** All that hang take a fifth of the time together: the other units wait meanwhile. */
const SHARE = 5;

export const isStrangerLeftAlone = (id: number): boolean =>
  performance.now() < (strangers.get(id)?.until ?? 0);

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
  else pause(id, started, hangs());
  return found;
}

function pause(id: number, started: number, hangs: boolean): void {
  const now = performance.now();
  const stranger = strangers.get(id) ?? { since: now, until: 0 };
  strangers.set(id, stranger);
  const isStarting = now - stranger.since < STARTING_MS;
  if (!hangs && (isStarting || now - started < SHORT_MS)) return;
  stranger.until = started + SHARE * strangers.size * (now - started);
}
