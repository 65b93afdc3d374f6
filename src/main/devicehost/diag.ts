/** The Diagnostic page's calls: the GPS receiver, the sync source and the timestamp monitor. */

import { setTimeout as sleep } from "node:timers/promises";
import * as memcapture from "../../core/memcapture.ts";
import { operations } from "../../core/shared/hostoperations.ts";
import { isGpsTime } from "../../core/shared/reading.ts";
import { NO_FORCED_SYNC, type SyncSource, type SyncState } from "../../core/shared/unitrecords.ts";
import { canForce, OVERRIDES, REG_SYNC_OVR, syncState } from "../../core/tsmonitor.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import { setTime, timingTimeFor } from "./clock.ts";
import type { UnitEntry } from "./entry.ts";
import { gpsDetail } from "./receiver.ts";
import { monitorOf, startMonitor, stopMonitor } from "./stabilitybench.ts";

type Failure = { error: string };

export const DIAG_CALLS = operations<"diag", UnitEntry>({
  gps: gpsDetail,
  syncGet: syncState,
  syncSet: setSyncSource,
  tsStart: startMonitor,
  tsStop: async (entry, bins) => (await stopMonitor(entry))?.snapshot(bins) ?? null,
  tsReset(entry, bins) {
    const monitor = monitorOf(entry);
    monitor?.reset();
    return monitor?.snapshot(bins) ?? null;
  },
  tsGet: (entry, bins, span) => monitorOf(entry)?.snapshot(bins, span) ?? null,
});

/** The PPS detector needs its first second. */
const SYNC_SETTLE_MS = 2500;

async function setSyncSource(entry: UnitEntry, word: string): Promise<SyncState | Failure> {
  if (!canForce(entry)) return { error: NO_FORCED_SYNC };
  const value = (OVERRIDES as readonly string[]).indexOf(word);
  if (value < 0) return { error: `unknown sync source ${word}` };

  // The step that the switch makes in the timestamps is not the traffic's.
  monitorOf(entry)?.hold(6000);
  device.fpgaPoke(entry.device, REG_SYNC_OVR, [value]);
  await sleep(SYNC_SETTLE_MS);
  await reloadTime(entry, syncState(entry).source);
  return syncState(entry);
}

/** The clock that was not in use until now has drifted away from the true time. */
async function reloadTime(entry: UnitEntry, source: SyncSource): Promise<void> {
  const handle = await memcapture.ddHandleOf(entry);
  if (handle === null) return;
  // The board knows of its fix also while no page reads the receiver.
  const told = source.key === "host" ? null : capture.timingStatus(handle);
  const byGps = told !== null && told.usedSats > 0 && isGpsTime(told.gpsTime);
  const time = await timingTimeFor(byGps ? "gps" : "system");
  setTime(entry, handle, time);
}
