/**
 * The calls that work on a unit's capture handle or take long: the capture engine, and whatever else
 * the device library wants its own handle for.
 */

import { isTestedByOthers } from "../../core/basics/testlock.ts";
import { saveFeatures, writeFeatures } from "../../core/featurewrite.ts";
import { eraseFlash } from "../../core/flashwrite.ts";
import { keepDetectors } from "../../core/keepdetectors.ts";
import * as memcapture from "../../core/memcapture.ts";
import type { TimeOptions } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { operations } from "../../core/shared/hostoperations.ts";
import { isGpsTime } from "../../core/shared/reading.ts";
import { RESULT } from "../../core/shared/results.ts";
import { wording } from "../../core/shared/wording.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import { insist, insisting, persist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import type { MemoryCapture } from "../selftest.ts";
import { eyeRead } from "../streamlink.ts";
import { endBackoff } from "./backoff.ts";
import { manualCableTest } from "./cabletest.ts";
import { setTime, timingTimeFor } from "./clock.ts";
import { startCapture, stopCapture } from "./diskcapture.ts";
import { captureLost } from "./diskrun.ts";
import type { UnitEntry } from "./entry.ts";
import { logEvent } from "./events.ts";
import {
  alignRing,
  holdEqualisers,
  powerSampler,
  releaseEqualisers,
  releaseReceivers,
} from "./eyescan.ts";
import { scan, writersChanged } from "./scan.ts";
import { benchCaptures } from "./stabilitybench.ts";
import { startUpdate, updateProgress } from "./update.ts";

/**
 * Each operation gets the unit first and then the arguments of the call. Those made by onHandle
 * name their answer for a unit without a handle as the second argument: null for a question, false
 * for an order.
 */
const CAPTURE_CALLS = operations<"cap", UnitEntry>({
  start: startCapture,
  stop: stopCapture,
  captureLost,
  memStart,
  memStop,
  memRead: memcapture.memRead,
  stopLeftover,
  eyeRead,
  eyeHeal,
  eyePower: powerSampler,
  eyeAlign: alignRing,
  eyeHold: (entry, on) => (on ? holdEqualisers(entry) : releaseEqualisers(entry)),
  eepromRead: ({ device: unit }, offset, length) => device.eepromRead(unit, offset, length),
  eepromErase: (entry) => device.eepromErase(entry.device),
  eepromEraseConfig: (entry) => device.eepromEraseConfig(entry.device),
  // `asRead` is what the features were before the change; comparing the two shows what the caller
  // really wants altered.
  featuresSet: (entry, features, asRead) =>
    onCached(entry, (handle) => {
      const { mac } = entry.info;
      const reachesFile = features.KeepCRC32Field !== asRead.KeepCRC32Field;
      // A changed KeepCRC32Field during a capture refuses the whole set, before anything is
      // written. With that field unchanged, the other features can be written while the capture
      // runs.
      if (reachesFile && memcapture.isCaptured(mac, handle)) return false;
      return writeFeatures({ handle, mac }, features, asRead);
    }),
  featuresSave: (entry) =>
    onCached(entry, (handle) => saveFeatures({ handle, mac: entry.info.mac })),
  // Refused during a capture, whose files tell by this setting how their frames begin. A missing
  // handle answers false as well.
  rawFrameSet: async (entry, on) => {
    const handle = await memcapture.ddHandleOf(entry);
    const isFree = handle !== null && !memcapture.isCaptured(entry.info.mac, handle);
    return isFree && capture.rawFrameSet(handle, on);
  },
  timingSet: setClock,

  fwUpdateStart: async (entry, path, kind) => {
    const handle = await memcapture.ddHandleOf(entry);
    // Without the await `started` would be a promise, which is truthy, and a refused update would
    // end the backoff and scan too.
    const started = handle !== null && (await startUpdate(entry, handle, path, kind));
    if (started) endBackoff(entry);
    // The device list says at once that the unit is locked.
    if (started) scan();
    return started;
  },
  fwUpdateProgress: async (entry) => {
    const handle = await memcapture.ddHandleOf(entry);
    if (handle === null) return null;
    const progress = updateProgress(entry, handle);
    // Asked after updateProgress, so that a change made by that call is already seen here.
    if (writersChanged()) scan();
    return progress;
  },
  // Ignores the unit, which is why captureCall may pass none for this one operation.
  recoveryBoot: (_, image) => capture.recoveryBoot(image),
  cableTest: async (entry, port) => {
    const handle = await memcapture.ddHandleOf(entry);
    return handle === null ? null : manualCableTest(entry, handle, port);
  },

  // One question to the library each. Whoever looks would take a single refusal for its answer.
  featuresGet: onHandle(insisting(capture.featuresGet), null),
  savedFeaturesGet: onHandle(insisting(capture.savedFeaturesGet), null),
  // A capture's files say by it how their frames begin.
  rawFrameGet: onHandle((handle) => persist(() => capture.rawFrameGet(handle)), null),
  portsSpeedGet: onHandle(insisting(capture.portsSpeed), null),
  identity: onHandle(
    (handle) => ({ ident: capture.identifier(handle), record: capture.typeRecordGet(handle) }),
    null,
  ),
  cableDiag: onHandle(insisting(capture.cableDiag), null),
  pktGenStats: onHandle(insisting(capture.pktGenStats), null),
  statsV1: onHandle(insisting(capture.statisticsV1), null),
  linkStatus: onHandle(insisting(capture.linkStatus), null),
  eeeStatus: onHandle(insisting(capture.eeeStatus), null),
  antennaDelayGet: onHandle(insisting(capture.antennaDelay), null),

  // One order to the library each.
  portsSpeedSet: onHandle(insisting(capture.setPortsSpeed), false),
  typeRecordSet: onHandle(insisting(capture.typeRecordSet), false),
  flashErase: onHandle(eraseFlash, false),
  startCableTest: onHandle(capture.startCableTest, false),
  portPower: onHandle(insisting(capture.setPortPower), false),
  pktGenStartT1L: onHandle(insisting(capture.pktGenStartT1L), false),
  pktGenStart: onHandle(insisting(capture.pktGenStartEx), false),
  pktGenStop: onHandle(capture.pktGenStop, false),
  eeeAdvertise: onHandle(insisting(capture.setEeeAdvertise), false),
  antennaDelaySet: onHandle(insisting(capture.setAntennaDelay), false),
  t1lTestMode: onHandle(capture.t1lTestMode, RESULT.FAILED),
});

export async function captureCall(
  entry: UnitEntry | undefined,
  op: string,
  args: unknown[],
): Promise<unknown> {
  // A unit in its boot loader is not listed.
  if (!entry && op !== "recoveryBoot") throw new Error("device gone");
  const operation = CAPTURE_CALLS.get(op);
  if (!operation) throw new Error(`no capture op ${op}`);
  // The cast hides an undefined entry in one case only, recoveryBoot, which does not look at it.
  return operation(entry as UnitEntry, ...args);
}

/**
 * A true answer leaves the tunnel end paused until memStop. If the start answers false or throws,
 * the tunnel end is resumed here, because no stop will follow.
 */
async function memStart(entry: UnitEntry): Promise<boolean> {
  // Left before the pause, so a refusal has nothing to undo.
  if (benchCaptures(entry)) return false;
  await tunnelend.pause(entry, wording("memory capture"));
  let armed = false;
  try {
    armed = await keepDetectors(entry, () => memcapture.memStart(entry));
  } finally {
    if (!armed) tunnelend.resume(entry, "memory capture");
  }
  return armed;
}

/**
 * Refuses a capture that belongs to the bench or to a test run by others. It does so outside the
 * try, or the finally block would resume the tunnel end in the middle of their capture.
 */
async function memStop(entry: UnitEntry): Promise<boolean> {
  if (benchCaptures(entry) || isTestedByOthers(entry.info.mac)) return false;
  try {
    return await memcapture.memStop(entry);
  } finally {
    tunnelend.resume(entry, "memory capture");
  }
}

/** A window that died in a scan left the unit as that had it, and maybe a memory capture armed. */
async function eyeHeal(entry: UnitEntry): Promise<boolean> {
  // With nothing silenced there is no scan to clean up after, and the answer is true. Otherwise
  // the answer is that of memStop, which also resumes the tunnel end.
  const { silenced } = releaseReceivers(entry);
  return !silenced || memStop(entry);
}

/** The same operations for the self test of a unit. */
export const memoryCapture = (entry: UnitEntry): MemoryCapture => ({
  // Goes through the functions above and not straight to the engine, so the tunnel end is also
  // paused for "memory capture", beside the pause that runSelfTest holds for "self test".
  memStart: () => memStart(entry),
  memStop: () => memStop(entry),
  memRead: () => memcapture.memRead(entry),
});

/** The library's own call for the unit's handle, and the answer for a unit without one. */
function onHandle<Args extends unknown[], Answer, None>(
  call: (handle: number, ...args: Args) => Answer | Promise<Answer>,
  without: None,
) {
  // The handle is asked for at every call and never kept in the closure, so an operation built
  // once at load serves each unit. Only null counts as missing; 0 is passed on.
  return async (entry: UnitEntry, ...args: Args): Promise<Answer | None> => {
    const handle = await memcapture.ddHandleOf(entry);
    return handle === null ? without : call(handle, ...args);
  };
}

/**
 * Takes the handle that the unit holds now, without waiting for one. False can thus mean no handle
 * as well as a refusal by the call.
 */
function onCached<Answer>(
  { ddHandle }: UnitEntry,
  call: (handle: number) => Answer,
): Answer | false {
  return memcapture.hasHandle(ddHandle) && call(ddHandle);
}

function stopLeftover(entry: UnitEntry, force: boolean) {
  // A function because the state is asked twice. No handle gives false and no state gives
  // undefined; neither equals "memory" or "none", so a doubtful answer logs nothing.
  const kind = () => onCached(entry, (handle) => insist(() => capture.captureState(handle))?.kind);
  // Has to be read before the stop, which may change it. Memory before and none after logs the
  // event; memory both times logs nothing, whatever `ok` was.
  const before = kind();
  const answer = memcapture.stopLeftover(entry, force);
  // The unit may have refused, or have stopped it and answered too late.
  if ("ok" in answer && before === "memory" && kind() === "none") {
    const message = wording(
      force
        ? "A capture another program was running was stopped from the Manager"
        : "A capture left behind by a closed program was stopped",
    );
    logEvent(entry, "Capture", message);
  }
  return answer;
}

async function setClock(
  entry: UnitEntry,
  source: string,
  options?: TimeOptions,
): Promise<{ ok: boolean; error?: string }> {
  const handle = await memcapture.ddHandleOf(entry);
  if (handle === null) return { ok: false, error: wording("device busy") };
  // False for every source but GPS, which skips the check below. A status that could not be read
  // skips it too, and timingTimeFor is then asked as usual.
  const told = source === "gps" && capture.timingStatus(handle);
  if (told && !isGpsTime(told.gpsTime)) {
    return { ok: false, error: wording("No GPS time (no fix)") };
  }
  try {
    // Comes after the handle, so that the wait for it does not make the time old. A failure here
    // or in setTime becomes the error text of the answer instead of a rejection.
    const time = await timingTimeFor(source, options);
    return { ok: setTime(entry, handle, time) };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}
