/**
 * The calls that work on a unit's capture handle or take long: the capture engine, and whatever else
 * the device library wants its own handle for.
 */

import * as memcapture from "../../core/memcapture.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { RESULT } from "../../core/shared/results.ts";
import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import { streamDrain } from "../streamlink.ts";
import { manualCableTest } from "./cabletest.ts";
import { type TimingOptions, timingTimeFor } from "./clock.ts";
import { type DiskCapture, startCapture, stopCapture } from "./diskcapture.ts";
import type { UnitEntry } from "./entry.ts";
import { logEvent } from "./events.ts";
import { sectionsReady } from "./gates.ts";
import { scan } from "./scan.ts";
import { flashErase, startUpdate, updateProgress } from "./update.ts";

/** Arguments come from the window, which has to get them right. */
type OnUnit = (entry: UnitEntry, ...args: never[]) => unknown;
/**
 * `never` arguments let functions with quite different parameters share one table; the types
 * therefore check nothing at the call, and a wrong argument reaches the library as it came.
 */
type OnHandle = (handle: number, ...args: never[]) => unknown;

/** Calls that find their handle themselves, or need none. */
const ON_UNIT = table<OnUnit>({
  // A call without a configuration starts with an empty one.
  start: (entry, config: DiskCapture = {}) => startCapture(entry, config),
  stop: stopCapture,
  memStart: async (entry) => {
    await tunnelend.pause(entry, "memory capture");
    return memcapture.memStart(entry);
  },
  // The tunnel end is resumed whether the stop answers true, false or throws; what is thrown still
  // goes on to the caller.
  memStop: async (entry) => {
    try {
      // The await matters: without it the finally block would run while the stop is still pending,
      // and the tunnel end would be back too early.
      return await memcapture.memStop(entry);
    } finally {
      tunnelend.resume(entry, "memory capture");
    }
  },
  memRead: memcapture.memRead,
  stopLeftover,
  eyeRead,
  // Settings go through the handle that the unit already holds; none is fetched for them, so a
  // unit without one answers false at once.
  featuresSet: (entry, features: DeviceFeatures) => onCached(entry, capture.featuresSet, features),
  featuresSave: (entry) => onCached(entry, capture.featuresSave),
  eepromRead: (entry, offset: number, length: number) =>
    device.eepromRead(entry.device, offset, length),
  eepromErase: (entry) => device.eepromErase(entry.device),
  eepromEraseConfig: (entry) => device.eepromEraseConfig(entry.device),
  fwUpdateStart: async (entry, path: string, kind: number) => {
    const handle = await memcapture.ddHandleOf(entry);
    const started = handle !== null && startUpdate(entry, handle, path, kind);
    // The device list says at once that the unit is locked.
    if (started) scan();
    return started;
  },
  fwUpdateProgress: async (entry) => {
    const handle = await memcapture.ddHandleOf(entry);
    if (handle === null) return null;
    // Read before updateProgress, which may clear the flag. Only the step from updating to not
    // updating scans, so further polls after the end do not list the units again.
    const wasUpdating = entry.updating;
    const progress = updateProgress(entry, handle);
    if (wasUpdating && !entry.updating) scan();
    return progress;
  },
  cableTest: async (entry, port: number) => {
    const handle = await memcapture.ddHandleOf(entry);
    // The manual test counts itself in entry.cableTests, which holds the automatic test back until
    // it has ended.
    return handle === null ? null : manualCableTest(entry, handle, port);
  },
  timingSet: setClock,
});

/** One question to the library each; null without a handle. */
const READS = table<OnHandle>({
  featuresGet: capture.featuresGet,
  savedFeaturesGet: capture.savedFeaturesGet,
  rawFrameGet: capture.rawFrameGet,
  portsSpeedGet: capture.portsSpeed,
  identity: (handle) => ({
    ident: capture.identifier(handle),
    record: capture.typeRecordGet(handle),
  }),
  cableDiag: capture.cableDiag,
  pktGenStats: capture.pktGenStats,
  statsV1: capture.statisticsV1,
  linkStatus: capture.linkStatus,
  eeeStatus: capture.eeeStatus,
  antennaDelayGet: capture.antennaDelay,
});

/** One order to the library each; false without a handle. */
const WRITES = table<OnHandle>({
  rawFrameSet: capture.rawFrameSet,
  portsSpeedSet: capture.setPortsSpeed,
  typeRecordSet: capture.typeRecordSet,
  flashErase,
  startCableTest: capture.startCableTest,
  portPower: capture.setPortPower,
  pktGenStartT1L: capture.pktGenStartT1L,
  pktGenStart: capture.pktGenStartEx,
  pktGenStop: capture.pktGenStop,
  eeeAdvertise: capture.setEeeAdvertise,
  antennaDelaySet: capture.setAntennaDelay,
});

/**
 * Looks the name up in the unit's own calls, then the reads, then the writes. The table decides
 * what a unit without a handle answers: linkStatus gives null, portPower gives false. Being async,
 * it turns each throw into a rejected promise.
 */
export async function captureCall(
  entry: UnitEntry | undefined,
  op: string,
  args: unknown[],
): Promise<unknown> {
  // A unit in its boot loader is not listed.
  if (op === "recoveryBoot") return capture.recoveryBoot(String(args[0]));
  if (!entry) throw new Error("device gone");
  const given = args as never[];
  const onUnit = ON_UNIT.get(op);
  if (onUnit) return onUnit(entry, ...given);
  // Stands apart from both tables because its answer is a result code, so a missing handle has to
  // be one too.
  if (op === "t1lTestMode") return onHandle(entry, capture.t1lTestMode, given, RESULT.FAILED);
  const read = READS.get(op);
  if (read) return onHandle(entry, read, given, null);
  const write = WRITES.get(op);
  if (write) return onHandle(entry, write, given, false);
  throw new Error(`no capture op ${op}`);
}

/** Calls by name are looked up here and nowhere else: an object would answer for its prototype. */
function table<Operation>(operations: Record<string, Operation>): ReadonlyMap<string, Operation> {
  return new Map(Object.entries(operations));
}

async function onHandle(
  entry: UnitEntry,
  call: OnHandle,
  args: never[],
  without: unknown,
): Promise<unknown> {
  const handle = await memcapture.ddHandleOf(entry);
  // Compared with null and not by truthiness, since a handle is a number and 0 would be turned
  // away.
  return handle === null ? without : call(handle, ...args);
}

/**
 * Works without waiting, unlike onHandle: the check and the call happen in one go, so the handle
 * cannot change between them.
 */
function onCached<Args extends unknown[]>(
  { ddHandle }: UnitEntry,
  call: (handle: number, ...args: Args) => boolean,
  ...args: Args
): boolean {
  return memcapture.hasHandle(ddHandle) && call(ddHandle, ...args);
}

/**
 * The answer goes back in either case; one without `ok` leaves no event in the log.
 */
function stopLeftover(entry: UnitEntry, force: unknown) {
  const answer = memcapture.stopLeftover(entry, Boolean(force));
  if ("ok" in answer) {
    const message = force
      ? "A capture another program was running was stopped from the Manager"
      : "A capture left behind by a closed program was stopped";
    logEvent(entry, "Capture", message);
  }
  return answer;
}

/** The Link Scope bytes that came beside the capture since the last read. */
function eyeRead(entry: UnitEntry): { data: Buffer; gap: boolean } | null {
  // Null says that the sections are not ready. An empty buffer says that they are, but nothing has
  // come since the last read.
  if (!sectionsReady(entry)) return null;
  // Drained before the parts are joined, so that whatever this adds to them belongs to this
  // answer.
  streamDrain(entry);
  const taken = { data: Buffer.concat(entry.eyeParts ?? []), gap: entry.eyeGap ?? false };
  // Parts, length and gap are reset together, with no await since they were taken: two parts of 3
  // and 5 bytes are handed out once as 8 bytes, and a gap is told once.
  entry.eyeParts = [];
  entry.eyeLen = 0;
  entry.eyeGap = false;
  return taken;
}

async function setClock(
  entry: UnitEntry,
  source: unknown,
  options?: TimingOptions,
): Promise<{ ok: boolean; error?: string }> {
  const handle = await memcapture.ddHandleOf(entry);
  if (handle === null) return { ok: false, error: "device busy" };
  try {
    // The time is fetched after the handle is there, so it does not grow old while the handle is
    // waited for.
    const time = await timingTimeFor(source, options);
    const ok = capture.timingSet(handle, time);
    if (ok) {
      // Source and moment are noted only for a time that the library accepted; a refused one
      // leaves the earlier note standing.
      entry.timeSetSource = time.source;
      entry.timeSetAt = Date.now();
    }
    return { ok };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}
