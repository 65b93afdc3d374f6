/**
 * Keeps calls from a unit that somebody else works on. While its flash is being written, by whichever
 * program, any other call can leave the unit without firmware: only the order to write and the question
 * how far the write is get through. While a self test runs on the unit, only the test itself may change
 * it, since the test would take the change for a fault.
 */

import { setTimeout as sleep } from "node:timers/promises";
import * as testlock from "../../core/basics/testlock.ts";
import { takeInTurn, unitLock } from "../../core/basics/unitlock.ts";
import { RESULT } from "../../core/shared/results.ts";
import { macText } from "./convert.ts";
import { EFFECTS, type Effect } from "./effects.ts";
import { type Functions, type Native, noted, OPTIONAL, REQUIRED } from "./functions.ts";
import { hasTimedOut, insist, wasRefused } from "./refusals.ts";
import { forgetWrite, writeProgress } from "./writeprogress.ts";

const lock = unitLock("flash");

/** The library's functions without the guard, for the guard's own questions. */
let library: Functions | undefined;

/** The MACs of the units met, by id. */
const met = new Map<number, string>();

/** What the units said when they were last asked whether they are being written, by id. */
const asked = new Map<number, { readonly until: number; readonly isWriting: boolean }>();

/** The units whose flash this process writes, by id, with the MAC that their lock was taken for. */
const writing = new Map<number, string | null>();

/** Who writes the unit's flash: this process or another program; null when nobody does. */
export function flashWriter(id: number): "here" | "elsewhere" | null {
  if (writing.has(id)) return "here";
  return saysWriting(id) || lock.heldElsewhere(macOf(id)) ? "elsewhere" : null;
}

const ASK_MS = 500;

/**
 * Asks the unit itself whether it is being written, since the writer may not take the lock: it may be the
 * maker's older tool, or a program of another user.
 */
function saysWriting(id: number, isRefused = wasRefused): boolean {
  const last = asked.get(id);
  const started = performance.now();
  if (last && started < last.until) return last.isWriting;
  const progress = library?.fwUpdateProgress;
  const says = () => progress && writeProgress(id, progress).ret;
  // A unit may refuse this question in the middle of a write. The first time, nothing is known yet of
  // such a write, so the question is repeated however long it takes: a call that got through could cost
  // the unit its firmware.
  const isWriting = (last ? says() : insist(says, isRefused, Infinity)) === RESULT.AGAIN;
  // All other work waits for the answer. A slow unit is asked less often, so that this takes a fifth of
  // the time at most.
  const now = performance.now();
  asked.set(id, { until: now + Math.max(ASK_MS, 4 * (now - started)), isWriting });
  return isWriting;
}

/** Whether another program writes the unit of this MAC, whose id cannot be found meanwhile. */
export const isFlashLocked = (mac: string): boolean => lock.heldElsewhere(mac);

function macOf(id: number): string | null {
  const known = met.get(id);
  if (known !== undefined) return known;
  const bytes = Buffer.alloc(6);
  if (library?.getMac(id, bytes) !== 0) return null;
  const mac = macText(bytes);
  met.set(id, mac);
  return mac;
}

/** Forgets a unit that has gone, since the next one may come under its id. */
export function forgetUnit(id: number): void {
  met.delete(id);
  asked.delete(id);
  forgetWrite(id);
}

/**
 * Whether a unit that has appeared can be asked what it is. It cannot while the question whether it is
 * being written times out: if it is, any other call could cost it its firmware. `isLate` says that the
 * unit has had time enough to answer.
 */
export function canBeMet(id: number, isLate: boolean): boolean {
  const tells = () => {
    // An earlier "nobody writes it" may rest on a refusal, or be about another unit that had this id.
    forgetUnit(id);
    saysWriting(id, () => wasRefused() && !hasTimedOut());
    return !hasTimedOut();
  };
  if (tells()) return true;
  // A unit that never answers this question is met all the same if it answers another one. Since it
  // answers again, it is asked once more whether it is being written.
  if (!isLate || macOf(id) === null) return false;
  tells();
  return true;
}

const TURN_MS = 500;
/** After so long, the unit has answered the calls that other programs had already begun. */
const SETTLE_MS = 250;

/** Has everybody leave the unit alone; false while its flash is being written already. */
export async function claimFlash(id: number): Promise<boolean> {
  if (flashWriter(id) !== null) return false;
  const mac = macOf(id);
  writing.set(id, mac);
  if (await takeInTurn(lock, mac, TURN_MS)) {
    await sleep(SETTLE_MS);
    return true;
  }
  writing.delete(id);
  return false;
}

export function releaseFlash(id: number): void {
  const mac = writing.get(id);
  if (mac !== undefined) lock.release(mac);
  writing.delete(id);
}

/** Puts the guarded form of every function that reaches a unit in its place. */
export function guardFlash(functions: Functions): void {
  library = { ...functions };
  const entries = functions as Record<string, Native<unknown[]> | undefined>;
  for (const [key, [head, first]] of Object.entries({ ...REQUIRED, ...OPTIONAL })) {
    const call = entries[key];
    if (call === undefined || first !== "uintptr_t") continue;
    // One function answers a mask in place of a result code: to it, a refusal is an empty mask.
    const refusal = head.includes(" ") ? 0 : RESULT.AGAIN;
    entries[key] = guarded(call, refusal, EFFECTS[key as keyof Functions]);
  }
}

function guarded(call: Native<unknown[]>, refusal: number, effect: Effect): Native<unknown[]> {
  const isOpen = ([id]: unknown[]) =>
    (effect.reachesWritten || flashWriter(id as number) === null) &&
    (effect.reachesTested || !testlock.isTestedByOthers(macOf(id as number)));
  const synchronous = (...args: unknown[]) => (isOpen(args) ? call(...args) : noted(refusal));
  const async: Native<unknown[]>["async"] = (...args) => {
    if (isOpen(args)) call.async(...args);
    else (args.at(-1) as (error: null, result: number) => void)(null, noted(refusal));
  };
  return Object.assign(synchronous, { async });
}
