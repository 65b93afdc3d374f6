/**
 * Memory capture: a unit's stream of pcapng blocks handed to this process. The device host and the
 * command-line tool arm it through the one sequence here.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { insist, patience, wasRefused } from "../main/capture/refusals.ts";
import * as capture from "../main/capture.ts";
import type { Device } from "../main/device/index.ts";
import { inOrder } from "./basics/inorder.ts";
import * as testlock from "./basics/testlock.ts";
import * as lock from "./capturelock.ts";
import { firstBlock } from "./memcapture/firstblock.ts";
import { ringFlush } from "./memcapture/ring.ts";
import { PACKET_HEAD } from "./shared/pcapng.ts";
import { wording } from "./shared/wording.ts";

export { heldElsewhere } from "./capturelock.ts";
export { ringFlush, ringRelease } from "./memcapture/ring.ts";

/** What is kept of a unit here. */
export interface CaptureUnit {
  readonly device: Device;
  readonly info: { readonly mac: string | null; readonly tenG: boolean };
  /** The library's handle of the unit; 0 is one, null and undefined are none. */
  ddHandle?: number | null;
  /** Why the last start was refused, when another program's capture or a self test was in the way. */
  memRefused?: string | null;
  /** A capture that gives way to other programs runs here. */
  memPreemptible?: boolean;
  /**
   * How often this process has flushed the ring. Each flush clears the unit's tunnel-cut counters, and
   * whoever adds them up notices that by this number.
   */
  ringFlushes?: number;
}

export function hasHandle(handle: number | null | undefined): handle is number {
  return handle !== null && handle !== undefined;
}

/**
 * The unit's handle, which is looked up once. It is not checked again here: a check fails now and then
 * while a capture runs, and a new handle would leave that capture without an owner.
 */
export async function ddHandleOf(unit: CaptureUnit): Promise<number | null> {
  if (!hasHandle(unit.ddHandle)) unit.ddHandle = await lookUp(unit);
  return unit.ddHandle;
}

/** Looks the handle up anew: the old one is of no use once the unit has reconnected to the bus. */
export function renewHandle(unit: CaptureUnit): Promise<number | null> {
  unit.ddHandle = null;
  return ddHandleOf(unit);
}

/**
 * The look-ups under way. Each one asks every unit for its MAC, and many callers want the handle of
 * a unit that was just found: they share one.
 */
const lookups = new WeakMap<CaptureUnit, Promise<number | null>>();

function lookUp(unit: CaptureUnit): Promise<number | null> {
  const underWay = lookups.get(unit);
  if (underWay) return underWay;
  const lookup = capture.handleForMac(unit.info.mac ?? "").finally(() => lookups.delete(unit));
  lookups.set(unit, lookup);
  return lookup;
}

/**
 * Throws away frames of the previous capture that still wait in the unit's USB controller. They
 * would else be read as the first frames of this one.
 */
export async function discardBuffered(handle: number, mac: string | null): Promise<void> {
  // A stream that is read in the very moment in which it is armed can stay silent to the capture's end.
  await sleep(60);
  await readEmpty(handle, mac, { quietReads: 3, pauseMs: 10, limitMs: 800 });
}

/**
 * Reads the stream, and throws away what comes, until nothing is left. A single empty read may only
 * be the gap between two buffers, so it takes several in a row; over running traffic the time limit ends
 * it. If another program takes the unit meanwhile, the reading stops at once: the frames that come now
 * are that program's.
 */
async function readEmpty(
  handle: number,
  mac: string | null,
  until: { quietReads: number; pauseMs: number; limitMs: number },
): Promise<void> {
  const deadline = performance.now() + until.limitMs;
  let quiet = 0;
  while (quiet < until.quietReads && performance.now() < deadline && !lock.heldElsewhere(mac)) {
    if (capture.memGet(handle)?.length) {
      quiet = 0;
    } else {
      quiet++;
      await sleep(until.pauseMs);
    }
  }
}

const ordered = inOrder<CaptureUnit>();

const ELSEWHERE = wording(
  "another program is capturing from this Kelvane (Wireshark, or a second Manager)",
);

/**
 * Takes the lock of the unit's stream, or answers why it cannot be had. A self test frees that lock
 * between its rounds and needs it again for the next one, so a unit under test counts as taken for
 * everybody but the test itself.
 */
export function takeStream(mac: string | null): string | null {
  if (testlock.isTestedByOthers(mac)) return testlock.RUNS_ALREADY;
  return lock.take(mac) ? null : ELSEWHERE;
}

/**
 * Answers true once the stream is armed and empty, so that the first bytes read belong to this
 * capture. A preemptible one takes no lock: another program may stop it at any time and arm its own.
 */
export function memStart(
  unit: CaptureUnit,
  { preemptible = false }: { preemptible?: boolean } = {},
): Promise<boolean> {
  return ordered(unit, async () => {
    const { mac } = unit.info;
    unit.memRefused = null;
    if (preemptible) {
      let armed = false;
      // Emptying the stream takes a while after it is armed. The unit is marked before that, because a
      // reading made meanwhile would report the capture as another program's.
      unit.memPreemptible = true;
      try {
        armed = await memStartOwned(unit);
      } finally {
        unit.memPreemptible = armed;
      }
      if (!armed && lock.heldElsewhere(mac)) {
        unit.memRefused = "another program is capturing from this Kelvane";
      }
      return armed;
    }
    unit.memPreemptible = false;
    unit.memRefused = takeStream(mac);
    if (unit.memRefused) return false;
    let armed = false;
    try {
      armed = await memStartOwned(unit);
    } finally {
      if (!armed) lock.release(mac);
    }
    return armed;
  });
}

async function memStartOwned(unit: CaptureUnit): Promise<boolean> {
  const handle = await ddHandleOf(unit);
  if (!clearRing(unit, handle)) return false;
  if (handle !== null && capture.memStart(handle)) return emptied(unit, handle);

  if (isTaken(unit)) return false;
  // The handle is stale, or an old capture still runs.
  if (handle !== null) capture.memStop(handle);
  const fresh = await renewHandle(unit);
  // Getting the handle can take long, and another program may have taken the unit meanwhile.
  if (fresh === null || isTaken(unit)) return false;
  capture.memStop(fresh);
  return clearRing(unit, fresh) && capture.memStart(fresh) && emptied(unit, fresh);
}

/**
 * A preemptible start holds no lock, so another program may begin its capture at any moment: this is asked
 * before each step.
 */
const isTaken = ({ info }: CaptureUnit) => lock.heldElsewhere(info.mac);

/** Empties the ring for a new capture. False when another one is in the way, or the unit refuses. */
function clearRing(unit: CaptureUnit, handle: number | null): boolean {
  // The flush would throw away frames on their way to another capture's file.
  if (handle !== null && capturesToDisk(handle)) return false;
  return !isTaken(unit) && ringFlush(unit) && !isTaken(unit);
}

async function emptied(unit: CaptureUnit, handle: number): Promise<true> {
  await discardBuffered(handle, unit.info.mac);
  heads.set(unit, NOTHING);
  outages.set(unit, patience(REFUSED_MS));
  return true;
}

/**
 * Whether the unit captures to disk, for whichever program. An older driver tells only of a capture
 * of this process.
 */
export function capturesToDisk(handle: number): boolean {
  const state = insist(() => capture.captureState(handle));
  return state ? state.kind === "disk" : (capture.ddStatus(handle)?.running ?? false);
}

/**
 * Whether anybody captures from the unit. A memory capture that a closed program left armed does not count,
 * and neither does the one with which a tunnel endpoint listens: nobody holds the lock for these.
 */
export const isCaptured = (mac: string | null, handle: number): boolean =>
  lock.ours(mac) || lock.heldElsewhere(mac) || capturesToDisk(handle);

/**
 * Does work that would cost a running capture its frames. Where one runs, it answers false and does
 * nothing; while the work goes on, no memory capture can begin. `isOwn` says that this process's
 * memory capture belongs to the work, and is no reason against it.
 */
export function unlessCaptured(
  unit: CaptureUnit,
  isOwn: boolean,
  work: () => unknown,
): Promise<boolean> {
  return ordered(unit, async () => {
    const { mac } = unit.info;
    const held = lock.ours(mac);
    if (held ? !isOwn : !lock.take(mac)) return false;
    try {
      const handle = await ddHandleOf(unit);
      if (handle !== null && capturesToDisk(handle)) return false;
      await work();
      return true;
    } finally {
      if (!held) lock.release(mac);
    }
  });
}

/** Whose memory capture has the unit's stream, as the user is told; null when it is free. */
export function streamOwner({ info: { mac } }: CaptureUnit): string | null {
  if (lock.heldElsewhere(mac)) return ELSEWHERE;
  return lock.ours(mac) ? wording("the Manager is capturing from this Kelvane into memory") : null;
}

export const TO_DISK = wording("this Kelvane is capturing to disk");

/** Why a capture that needs the whole unit cannot begin now; null when it can. */
export async function captureRefusal(unit: CaptureUnit): Promise<string | null> {
  const owner = streamOwner(unit);
  if (owner) return owner;
  const handle = await ddHandleOf(unit);
  return handle !== null && capturesToDisk(handle) ? TO_DISK : null;
}

/**
 * Starts a capture that needs the unit's whole stream. It answers null when the ring cannot be
 * emptied, since the capture would then get no frames. A memory capture for which nobody holds the
 * lock is stopped first: a closed program left it behind, or it is another program's preemptible
 * one.
 */
export function startAlone(
  unit: CaptureUnit,
  handle: number,
  start: () => Promise<boolean | null>,
): Promise<boolean | null> {
  return ordered(unit, async () => {
    const { mac } = unit.info;
    const isFree = !lock.ours(mac) && lock.take(mac);
    try {
      const kind = insist(() => capture.captureState(handle))?.kind;
      if (isFree && kind === "memory") capture.memStop(handle);
      // While the holder of the lock captures into memory, the ring is left alone, since a flush would cost
      // that capture frames. If the lock is held and nothing captures, the holder only mirrors the stream:
      // it loses some frames by the flush, but over a full ring the new capture would get none at all.
      if ((isFree || kind === "none") && !ringFlush(unit)) return null;
      const started = await start();
      // An older driver does not say what ran before. Since the start worked, it was no memory capture,
      // and the ring can be emptied.
      if (started && !isFree && !kind) ringFlush(unit);
      return started;
    } finally {
      if (isFree) lock.release(mac);
    }
  });
}

/** Whether another program has taken the stream from our preemptible capture. */
function preempted(unit: CaptureUnit): boolean {
  return unit.memPreemptible === true && lock.heldElsewhere(unit.info.mac);
}

/** Answers whether our capture has ended. The capture lock is released in any case. */
export function memStop(unit: CaptureUnit): Promise<boolean> {
  return ordered(unit, async () => {
    // The unit may be given another handle while this one is read empty.
    const { info, ddHandle: handle } = unit;
    const givesWay = unit.memPreemptible === true;
    try {
      if (lock.heldElsewhere(info.mac)) return givesWay;
      if (!hasHandle(handle)) return false;
      // The unit hands over a partly filled buffer 100 ms after the traffic has gone quiet. Stopped
      // before that, it would keep the last frame and open the next capture with it.
      await readEmpty(handle, info.mac, { quietReads: 8, pauseMs: 20, limitMs: 400 });
      return lock.heldElsewhere(info.mac) ? givesWay : capture.memStop(handle);
    } finally {
      unit.memPreemptible = false;
      lock.release(info.mac);
    }
  });
}

/**
 * The device host calls this for each unit when it ends. Its capture would else stay armed in the unit,
 * where others take it for the leftover of a program that died.
 */
export function memAbandon(unit: CaptureUnit): void {
  const { mac } = unit.info;
  if (hasHandle(unit.ddHandle) && ownsCapture(mac, unit)) capture.memStop(unit.ddHandle);
  lock.release(mac);
}

/**
 * The last bytes read of a fresh stream in which no packet block has been found yet; they may be the
 * start of one. Emptying the stream can stop in the middle of a block, and a reader that began there
 * would not find the later blocks either.
 */
const heads = new WeakMap<CaptureUnit, Buffer>();
const NOTHING = Buffer.alloc(0);

const REFUSED_MS = 3000;
/** Tells for each capture whether its reads have been refused for so long that it must be over. */
const outages = new WeakMap<CaptureUnit, ReturnType<typeof patience>>();

/** The bytes since the last read, empty when none wait, null when there is no stream for us. */
export function memRead(unit: CaptureUnit): Buffer | null {
  if (preempted(unit) || !hasHandle(unit.ddHandle)) return null;
  const bytes = capture.memGet(unit.ddHandle);
  const isOver = outages.get(unit)?.(wasRefused());
  if (wasRefused() && isOver === false) return NOTHING;
  const head = heads.get(unit);
  if (!head || !bytes?.length) return bytes;
  const joined = Buffer.concat([head, bytes]);
  const start = firstBlock(joined);
  if (start === null) {
    heads.set(unit, joined.subarray(1 - PACKET_HEAD));
    return NOTHING;
  }
  heads.delete(unit);
  return joined.subarray(start);
}

/** Copies the unit's stream to this process while another capture takes it as well. */
export async function mirrorStart(unit: CaptureUnit): Promise<"ok" | "unsupported" | false> {
  const handle = await ddHandleOf(unit);
  heads.delete(unit);
  return handle === null ? false : capture.mirrorStart(handle);
}

export function mirrorStop(unit: CaptureUnit): boolean {
  return hasHandle(unit.ddHandle) && capture.mirrorStop(unit.ddHandle);
}

export function ownsCapture(mac: string | null, unit: CaptureUnit): boolean {
  return lock.ours(mac) || (unit.memPreemptible === true && !preempted(unit));
}

/**
 * Stops a memory capture that a closed program left running. With `force`, it also stops one that another
 * program still reads.
 */
export function stopLeftover(unit: CaptureUnit, force = false): { ok: true } | { error: string } {
  const { mac } = unit.info;
  if (!hasHandle(unit.ddHandle)) return { error: wording("the Kelvane is not open") };
  if (lock.ours(mac) || unit.memPreemptible) {
    return { error: wording("this capture is the Manager's own") };
  }
  const free = lock.take(mac);
  if (!free && !force) {
    return { error: wording("a program is still capturing from this Kelvane: stop it there") };
  }
  try {
    capture.memStop(unit.ddHandle);
  } finally {
    if (free) lock.release(mac);
  }
  return { ok: true };
}
