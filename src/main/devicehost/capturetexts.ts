/**
 * What a capture file says about itself. The driver that writes it knows little of the unit, the
 * host or the clock, so the host tells it: texts once per file, and on older drivers the counters
 * and the clock's state once a second.
 */

import { readFileSync } from "node:fs";
import { arch, platform, release } from "node:os";
import { join } from "node:path";
import { appRoot } from "../../core/basics/approot.ts";
import { PORT_SLOTS } from "../../core/shared/counters.ts";
import type { PerPort, PortIndex } from "../../core/shared/ports.ts";
import { BOARD, type Reading, type TimingStatus } from "../../core/shared/reading.ts";
import { shownVersion } from "../../core/shared/versions.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import type { UnitEntry } from "./entry.ts";

/** The origin of a unit's time, by the device library's number. */
const TIME_SOURCE = [
  "the host clock",
  "the internal RTC",
  "GPS",
  "nothing (not initialised)",
  "a time set by hand",
  "SNTP",
];
const TIME_SOURCE_UNKNOWN = 0xf;

const FIX = ["no GPS fix", "GPS 2D fix", "GPS 3D fix"];

/** The receiver's precision figure when it has no estimate. */
const NO_ESTIMATE = 9999;

/** From this bitstream on a 10 Gb/s unit counts the drops of each port. */
const PORT_DROPS_FPGA = 493;

/** The clock's state in a statistics block. Bits 8 to 11 say where the unit's time came from. */
const SYNC = {
  disciplined: 0x01,
  gpsPps: 0x02,
  externalPps: 0x04,
  gpsFix: 0x08,
  deviation: 0x10,
  timeSetHere: 0x20,
  /** Always: older files have no time source, and 0 would read as the host clock. */
  hasTimeSource: 0x40,
} as const;
const SYNC_TIME_SOURCE_SHIFT = 8;

export function captureMetadata(
  entry: UnitEntry,
  handle: number,
  config: { comment?: string; rawFrame?: boolean },
) {
  const { info } = entry;
  const model = info.name || "Kelvane";
  const port = (name: string, oneGig: boolean | null | undefined) =>
    [
      `${model} port ${name}`,
      ...(typeof oneGig === "boolean" ? [oneGig ? "1 Gb/s" : "10 Gb/s"] : []),
      ...(config.rawFrame ? ["full frames with preamble"] : []),
    ].join(", ");
  // A script may have changed it since the last reading.
  const [a, b] = (info.tenG && device.speedMode(entry.device)) || (entry.lastFound?.speed ?? []);
  return {
    // The library decides by the unit's own setting whether frames still carry their FCS.
    fcsLen: 0,
    speedA: speedOf(a),
    speedB: speedOf(b),
    hardware: `Ostevar ${model}${info.mac ? `, ${info.mac}` : ""}`,
    os: `${platform()} ${release()} (${arch()})`,
    application: applicationText(handle),
    comment: config.comment ?? "",
    clock: clockLine(entry, handle),
    portA: port("A", a),
    portB: port("B", b),
    // The library writes what the unit's filters keep.
    filter: "",
  };
}

function speedOf(oneGig: boolean | null | undefined): number {
  if (typeof oneGig !== "boolean") return 0;
  return oneGig ? 1e9 : 1e10;
}

function applicationText(handle: number): string {
  const api = capture.apiVersion();
  const versions = capture.versions(handle);
  return [
    `Kelvane Manager ${applicationVersion()}`,
    ...(api ? [`API ${api}`] : []),
    ...(versions?.driver ? [`driver ${versions.driver}`] : []),
    ...(versions?.fpga ? [`FPGA ${versions.fpga}`] : []),
    ...(versions?.firmware ? [`firmware ${versions.firmware}`] : []),
  ].join(", ");
}

function applicationVersion(): string {
  try {
    const { version } = JSON.parse(readFileSync(join(appRoot(), "package.json"), "utf8"));
    return shownVersion(String(version));
  } catch {
    return "5";
  }
}

/**
 * What the timestamps are worth. A capture on a disciplined clock and one on a free-running counter
 * look the same; this sentence tells them apart.
 */
export function clockLine(entry: UnitEntry, handle: number): string {
  const timing = entry.info.gps ? capture.timingStatus(handle) : null;
  if (!timing || timing.boardState === BOARD.absent) {
    const origin =
      timeSetText(entry) ?? "set from the host clock when the Manager found the device";
    return `timestamps: free running (device counter, no PPS to discipline it), ${origin} - no timing board in this unit`;
  }
  if (timing.boardState === BOARD.locked) {
    return "timestamps: device counter - a timing board is fitted but was not available at start (locked), so its state is unknown";
  }
  const disciplined = timing.timestampSync === 1;
  const satellites = timing.usedSats || 0;
  const parts = [
    // The board's own record comes first; this process only knows what it did itself.
    TIME_SOURCE[timing.timeSource]
      ? `time set from ${TIME_SOURCE[timing.timeSource]}`
      : (timeSetText(entry) ?? `time set from source ${timing.timeSource}`),
    timing.fix >= 1
      ? `${FIX[timing.fix] ?? "GPS fix"} (${satellites} satellite${satellites === 1 ? "" : "s"} used)`
      : "no GPS fix",
    timing.gpsPps === 1 ? "GPS PPS present" : "no GPS PPS",
  ];
  if (timing.externalPps === 1) parts.push("external PPS present");
  if (disciplined && Number.isFinite(timing.deviation)) {
    parts.push(`deviation from PPS ${timing.deviation.toFixed(1)} ns`);
  }
  if (timing.gpsPps === 1 && timing.precision !== 0 && timing.precision < NO_ESTIMATE) {
    parts.push(`PPS precision ${timing.precision} ns`);
  }
  const state = disciplined ? "disciplined to the PPS" : "free running (not synchronised to a PPS)";
  return `timestamps: ${[state, ...parts].join(", ")}`;
}

/** Where this process set the unit's time from, or null when it did not. */
function timeSetText({ timeSet }: UnitEntry): string | null {
  if (!timeSet) return null;
  const { source, at } = timeSet;
  const text = `time set from ${TIME_SOURCE[source] ?? `source ${source}`}`;
  return `${text} at ${new Date(at).toISOString().slice(0, 19).replace("T", " ")} UTC`;
}

/** Frames per port; null where the unit cannot tell the ports apart. */
export interface PortCounts {
  readonly received: PerPort<number>;
  readonly accepted: PerPort<number>;
  readonly dropped: PerPort<number | null>;
}

/** The next second is a capture's first. */
export function countAnew(entry: UnitEntry): void {
  entry.statsBase = undefined;
  entry.statsTold = undefined;
}

/** Hands one second of a running capture to a driver that does not count by itself. */
export function pushCaptureStats(entry: UnitEntry, handle: number, reading: Reading): void {
  const counts = sinceStart(entry, reading.counters);
  const wide = (values: PerPort<number | null>) =>
    values.map((value) => (value === null ? capture.NO_FIGURE : BigInt(value))) as PerPort<bigint>;
  const { sync, deviationPs } = clockState(entry, reading.timing ?? null);
  capture.setCaptureStats(handle, {
    sync,
    deviationPs,
    atNs: BigInt(reading.at) * 1_000_000n,
    received: wide(counts.received),
    dropped: wide(counts.dropped),
    accepted: wide(counts.accepted),
    clock: clockLine(entry, handle),
  });
}

/** The counts since the capture's first second, which is their zero; untold, they are as before. */
function sinceStart(entry: UnitEntry, counters: Reading["counters"]): PortCounts {
  if (!counters) {
    return entry.statsTold ?? { received: [0, 0], accepted: [0, 0], dropped: [null, null] };
  }
  const counts = portCounts(entry, counters);
  entry.statsBase ??= counts;
  const base = entry.statsBase;
  // A counter that was reset meanwhile reads 0, never a wrap.
  const since = (field: "received" | "accepted"): PerPort<number> => [
    Math.max(0, counts[field][0] - base[field][0]),
    Math.max(0, counts[field][1] - base[field][1]),
  ];
  const drops = (port: PortIndex): number | null => {
    const [now, then] = [counts.dropped[port], base.dropped[port]];
    return now === null || then === null ? now : Math.max(0, now - then);
  };
  entry.statsTold = {
    received: since("received"),
    accepted: since("accepted"),
    dropped: [drops(0), drops(1)],
  };
  return entry.statsTold;
}

function portCounts({ info }: UnitEntry, counters: readonly number[]): PortCounts {
  const at = (slot: number) => counters[slot] ?? 0;
  const perPort = !info.tenG || (info.fpga ?? 0) >= PORT_DROPS_FPGA;
  const [a, b] = PORT_SLOTS;
  return {
    received: [at(a.valid) + at(a.crcErrors), at(b.valid) + at(b.crcErrors)],
    accepted: [at(a.valid), at(b.valid)],
    dropped: perPort ? [at(a.dropped), at(b.dropped)] : [null, null],
  };
}

function clockState(entry: UnitEntry, timing: TimingStatus | null) {
  let sync: number = SYNC.hasTimeSource;
  let deviationPs = 0;
  if (timing?.timestampSync === 1) {
    sync |= SYNC.disciplined;
    // On a free-running counter the figure is whatever it last was.
    if (Number.isFinite(timing.deviation)) {
      sync |= SYNC.deviation;
      deviationPs = Math.round(timing.deviation * 1000);
    }
  }
  if (timing?.gpsPps === 1) sync |= SYNC.gpsPps;
  if (timing?.externalPps === 1) sync |= SYNC.externalPps;
  if (timing && timing.fix >= 1) sync |= SYNC.gpsFix;
  if (entry.timeSet) sync |= SYNC.timeSetHere;
  const known = timing?.boardState === BOARD.available && TIME_SOURCE[timing.timeSource];
  const source = known ? timing.timeSource : (entry.timeSet?.source ?? TIME_SOURCE_UNKNOWN);
  return { sync: sync | ((source & 0xf) << SYNC_TIME_SOURCE_SHIFT), deviationPs };
}
