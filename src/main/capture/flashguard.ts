/**
 * While a unit's flash is written, any other call can leave the unit without firmware. So none gets
 * through here but the question how far the write is, whichever program writes. While a self test runs
 * on the unit, none that changes it does but the test's own: it would take that for a fault.
 */

import { setTimeout as sleep } from "node:timers/promises";
import * as testlock from "../../core/basics/testlock.ts";
import { takeInTurn, unitLock } from "../../core/basics/unitlock.ts";
import { RESULT } from "../../core/shared/results.ts";
import { CHANGES } from "./calllog.ts";
import { macText } from "./convert.ts";
import { type Functions, type Native, noted, OPTIONAL, REQUIRED } from "./functions.ts";
import { hasTimedOut, insist, wasRefused } from "./refusals.ts";
import { forgetWrite, writeProgress } from "./writeprogress.ts";

const lock = unitLock("flash");

/** The library's functions as they are. */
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

/** The writer may know nothing of the lock: the maker's older tool, or one of another user's. */
function saysWriting(id: number, isRefused = wasRefused): boolean {
  const last = asked.get(id);
  const started = performance.now();
  if (last && started < last.until) return last.isWriting;
  const progress = library?.fwUpdateProgress;
  const says = () => progress && writeProgress(id, progress).ret;
  // Who has heard nothing of the unit yet cannot tell a refusal in the middle of a write, however long it
  // took: a call that got through then could cost the unit its firmware.
  const isWriting = (last ? says() : insist(says, isRefused, Infinity)) === RESULT.AGAIN;
  // Of a unit that is long in answering, this may take a fifth of the time: others wait meanwhile.
  const now = performance.now();
  asked.set(id, { until: now + Math.max(ASK_MS, 4 * (now - started)), isWriting });
  return isWriting;
}

/** The same for a unit that another program writes, without an id. */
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

/** The unit has gone, and whatever comes under its id is met anew. */
export function forgetUnit(id: number): void {
  met.delete(id);
  asked.delete(id);
  forgetWrite(id);
}

/**
 * Whether a unit that is met, maybe anew, can be asked what it is: not while the question whether it is
 * being written runs into a time-out, since any other call could cost it its firmware then.
 */
export function canBeMet(id: number, isLate: boolean): boolean {
  const tells = () => {
    // "Nobody writes it" may have been concluded from a refusal, or of another unit.
    forgetUnit(id);
    saysWriting(id, () => wasRefused() && !hasTimedOut());
    return !hasTimedOut();
  };
  if (tells()) return true;
  // One that never tells is met all the same, if it answers anything else. By then it may tell, too.
  if (!isLate || macOf(id) === null) return false;
  tells();
  return true;
}

const TURN_MS = 500;
/** By then the unit has answered what other programs had begun to ask it. */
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

/** These write the flash themselves, or ask how far that is. */
const PASSING: ReadonlySet<string> = new Set<keyof Functions>([
  "fwUpdateStart",
  "fwUpdateStartEx",
  "fwUpdateProgress",
  "flashErase",
]);

/** These are logged as changes, but only read, or end what their own program began. */
const HARMLESS: ReadonlySet<string> = new Set<keyof Functions>([
  "pgLayout",
  "pgPpsGet",
  "pgProfileGet",
  "pgRouteGet",
  "pgStatus",
  "ddStop",
  "mcStop",
  "mirrorStop",
]);

/** These change the unit, too, and are not logged. */
const UNLOGGED: ReadonlySet<string> = new Set<keyof Functions>([
  "dpiSet",
  "dpiSave",
  "pfSave",
  "setTimingTime",
  "mbSetRate",
]);

const changes = (key: string) =>
  UNLOGGED.has(key) || (!HARMLESS.has(key) && (CHANGES as ReadonlySet<string>).has(key));

/** Puts the guarded form of every function that reaches a unit in its place. */
export function guardFlash(functions: Functions): void {
  library = { ...functions };
  const entries = functions as Record<string, Native<unknown[]> | undefined>;
  for (const [key, [head, first]] of Object.entries({ ...REQUIRED, ...OPTIONAL })) {
    const call = entries[key];
    if (call === undefined || first !== "uintptr_t" || PASSING.has(key)) continue;
    // The one that answers no code answers a mask.
    const refusal = head.includes(" ") ? 0 : RESULT.AGAIN;
    entries[key] = guarded(call, refusal, changes(key));
  }
}

function guarded(call: Native<unknown[]>, refusal: number, changes: boolean): Native<unknown[]> {
  const isOpen = ([id]: unknown[]) =>
    flashWriter(id as number) === null &&
    !(changes && testlock.isTestedByOthers(macOf(id as number)));
  const synchronous = (...args: unknown[]) => (isOpen(args) ? call(...args) : noted(refusal));
  const async: Native<unknown[]>["async"] = (...args) => {
    if (isOpen(args)) call.async(...args);
    else (args.at(-1) as (error: null, result: number) => void)(null, noted(refusal));
  };
  return Object.assign(synchronous, { async });
}
