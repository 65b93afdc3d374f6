/** The Diagnostic page's calls: the GPS receiver, the sync source and the timestamp monitor. */

import { setTimeout as sleep } from "node:timers/promises";
import { GpsState, readRaw } from "../../core/gpsnmea.ts";
import * as memcapture from "../../core/memcapture.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { operations } from "../../core/shared/hostoperations.ts";
import type { SyncSource, SyncState } from "../../core/shared/unitrecords.ts";
import {
  type MonitorConfig,
  OVERRIDE_FPGA,
  OVERRIDES,
  REG_SYNC_OVR,
  readOverride,
  type StabilitySnapshot,
  syncSource,
  TsMonitor,
} from "../../core/tsmonitor.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import { timingTimeFor } from "./clock.ts";
import { type UnitEntry, units } from "./entry.ts";
import { safe } from "./host.ts";

type Failure = { error: string };

export const DIAG_CALLS = operations<"diag", UnitEntry>({
  gps: gpsDetail,
  syncGet: syncState,
  syncSet: setSyncSource,
  tsStart: startMonitor,
  async tsStop(entry, bins) {
    const monitor = monitors.get(entry.info.id);
    if (monitor) await endMonitor(monitor);
    return monitor?.snapshot(bins) ?? null;
  },
  tsReset(entry, bins) {
    const monitor = monitors.get(entry.info.id);
    monitor?.reset();
    return monitor?.snapshot(bins) ?? null;
  },
  tsGet: (entry, bins, span) => monitors.get(entry.info.id)?.snapshot(bins, span) ?? null,
});

const RAW_KEPT = 60;
const RAW_SHOWN = 30;

function gpsDetail(entry: UnitEntry) {
  entry.gps ??= { state: new GpsState(), raw: [], flushed: false };
  const { gps } = entry;
  const text = readRaw(entry.info.id, !gps.flushed);
  gps.flushed = true;
  if (text === null) return { supported: false };
  gps.state.feed(text, (line) => gps.raw.push(line));
  gps.raw.splice(0, gps.raw.length - RAW_KEPT);
  const { receiver, fix, dop, time, pps, survey, lines, bad } = gps.state;
  return {
    supported: true,
    receiver,
    fix,
    dop: dop ?? null,
    time,
    pps,
    survey,
    satellites: gps.state.satellites(),
    summary: gps.state.summary(),
    raw: gps.raw.slice(-RAW_SHOWN),
    lines,
    bad,
  };
}

const REG_TIMING_STATUS = 0x0118;
const REG_SETUP = 0x0100;
const SETUP_NTP_MODE = 0x08;

function syncState(entry: UnitEntry): SyncState {
  const read = (address: number) => device.fpgaPeek(entry.device, address)?.[0] ?? 0;
  const status = read(REG_TIMING_STATUS);
  const ntpMode = (read(REG_SETUP) & SETUP_NTP_MODE) !== 0;
  const forced = readOverride(entry);
  const timingBoard = (entry.info.opts & CAPABILITY.gps) !== 0;
  return {
    supported: canForce(entry),
    mode: OVERRIDES[forced] ?? OVERRIDES[0],
    source: syncSource(status, ntpMode, timingBoard, forced),
  };
}

function canForce({ info }: UnitEntry): boolean {
  return (info.fpga ?? 0) >= OVERRIDE_FPGA;
}

/** The PPS detector needs its first second. */
const SYNC_SETTLE_MS = 2500;

async function setSyncSource(entry: UnitEntry, word: string): Promise<SyncState | Failure> {
  if (!canForce(entry)) {
    return { error: "forcing the sync source needs HW firmware 0486 or later" };
  }
  const value = (OVERRIDES as readonly string[]).indexOf(word);
  if (value < 0) return { error: `unknown sync source ${word}` };

  // The steps that the switch and the new time make in the timestamps are not the traffic's.
  const monitor = monitors.get(entry.info.id);
  monitor?.hold(6000);
  device.fpgaPoke(entry.device, REG_SYNC_OVR, [value]);
  await sleep(SYNC_SETTLE_MS);
  await reloadTime(entry, syncState(entry).source);
  monitor?.hold(3000);
  return syncState(entry);
}

/** The clock that was not in use until now has drifted away from the true time. */
async function reloadTime(entry: UnitEntry, source: SyncSource): Promise<void> {
  const handle = await memcapture.ddHandleOf(entry);
  if (handle === null) return;
  const hasFix = (entry.gps?.state.fix?.used ?? 0) > 0;
  const time = await timingTimeFor(source.key !== "host" && hasFix ? "gps" : "system");
  capture.timingSet(handle, time);
}

interface BenchConfig extends MonitorConfig {
  /** The unit whose generator sends the traffic; null when it comes from elsewhere. */
  genId?: number | null;
}

const PUMP_MS = 50;

/** The running monitors by the id of the unit they watch. */
const monitors = new Map<number, TsMonitor<UnitEntry>>();
let pumpTimer: NodeJS.Timeout | undefined;

/** Whether a running monitor drives the unit's generator. */
export function benchOwns(entry: UnitEntry): boolean {
  return [...monitors.values()].some(({ running, gen }) => running && gen === entry);
}

async function startMonitor(
  entry: UnitEntry,
  { genId, ...config }: BenchConfig,
  bins: number,
): Promise<StabilitySnapshot | Failure> {
  const before = monitors.get(entry.info.id);
  if (before) await endMonitor(before);

  const isNamed = genId !== null && genId !== undefined;
  const gen = (isNamed && units.get(genId)) || null;
  if (isNamed && !gen && config.capture !== false) return { error: "the generator is gone" };

  const monitor = new TsMonitor(entry, gen, config);
  await tunnelend.pause(entry, "timestamp monitor");
  try {
    await monitor.start();
  } catch (failure) {
    tunnelend.resume(entry, "timestamp monitor");
    return { error: messageOf(failure) };
  }
  monitors.set(entry.info.id, monitor);
  pumpTimer ??= setInterval(safe(pump, "monitor"), PUMP_MS);
  return monitor.snapshot(bins);
}

async function endMonitor(monitor: TsMonitor<UnitEntry>): Promise<void> {
  monitors.delete(monitor.unit.info.id);
  try {
    await monitor.stop();
  } finally {
    tunnelend.resume(monitor.unit, "timestamp monitor");
  }
}

/** Stops the monitors' generators, which would go on sending without this process. */
export async function endMonitors(): Promise<void> {
  await Promise.allSettled([...monitors.values()].map(endMonitor));
}

function pump(): void {
  for (const [id, monitor] of monitors) {
    if (units.get(id) !== monitor.unit) {
      endMonitor(monitor).catch(() => {});
      continue;
    }
    try {
      monitor.step();
    } catch (failure) {
      monitor.error = messageOf(failure);
    }
  }
  if (monitors.size === 0) {
    clearInterval(pumpTimer);
    pumpTimer = undefined;
  }
}
