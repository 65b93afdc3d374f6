/**
 * One unit's reading. Every register read blocks for some 13 ms, so what changes slowly is read on a
 * period of its own and carried in between, and the order of the reads is part of the result.
 */

import * as capturelock from "../../core/capturelock.ts";
import * as memcapture from "../../core/memcapture.ts";
import type { LinkReading, PerPort, Reading } from "../../core/shared/reading.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import * as features from "../features.ts";
import * as streamlink from "../streamlink.ts";
import { cableTestRuns } from "./cabletest.ts";
import { pushCaptureStats } from "./capturetexts.ts";
import type { LinkClock, UnitEntry } from "./entry.ts";
import { logEvent, PORTS, takeFresh } from "./events.ts";
import { driverAtLeast, STATS_DRIVER } from "./gates.ts";
import { messageOf } from "./host.ts";
import { linkTrace, railTrace } from "./traces.ts";

/** What the time of a pass is charged to. */
export type Lap = (group: "links" | "counters" | "speed" | "stream" | "capture") => void;

const BOTH = [0, 1] as const;

export function readUnit(entry: UnitEntry, lap: Lap): Reading {
  const reading: Reading = { id: entry.info.id, at: Date.now() };
  reading.tunnel = tunnelend.status(entry);
  readGenerator(entry, reading);
  readMode(entry, reading);
  try {
    readDevice(entry, reading, lap);
  } catch (failure) {
    reading.error = messageOf(failure);
  }
  try {
    readCapture(entry, reading);
  } catch {
    // The reading goes up with what it holds.
  }
  lap("capture");
  const fresh = takeFresh(entry);
  if (fresh) reading.log = fresh;
  return reading;
}

const GENERATOR_PERIOD_MS = 5000;

/** The capture firmware has no generator, and its status register reads as running. */
function readGenerator(entry: UnitEntry, reading: Reading): void {
  if (entry.info.fpgaKind !== "generator") return;
  if (due(entry, "generator", GENERATOR_PERIOD_MS)) {
    entry.pktgenLast = device.pktgenStatus(entry.device, 0);
  }
  if (entry.pktgenLast) reading.pktgen = entry.pktgenLast;
}

/** Inline tap or two SPAN ports. */
function readMode(entry: UnitEntry, reading: Reading): void {
  const found = memcapture.hasHandle(entry.ddHandle) && capture.featuresGet(entry.ddHandle);
  if (!found) return;
  reading.inline = found.InlineMode === 1;
  reading.portsOff = [found.DisablePortA === 1, found.DisablePortB === 1];
}

function readDevice(entry: UnitEntry, reading: Reading, lap: Lap): void {
  readLinks(entry, reading);
  if (entry.cable) {
    reading.cableTest = [...entry.cable.result];
    reading.cableTestRunning = entry.cable.running;
  }
  reading.linkClock = clockReading(entry, Date.now());
  lap("links");

  // Rates are taken between these reads, so they stay at one early point of every pass.
  reading.counters = device.counters(entry.device);
  reading.countersAt = Date.now();
  readCounterStamp(entry, reading);
  reading.dropped = device.dropped(entry.device);
  lap("counters");

  if (!entry.info.tenG) return;
  readSpeed(entry, reading);
  lap("speed");
  readModules(entry, reading);
  readDetectors(entry, reading);
  lap("stream");
  reading.features = features.stateOf(entry);
}

function readLinks(entry: UnitEntry, reading: Reading): void {
  const links = linksOf(entry);
  reading.links = links;
  if (links) {
    entry.lastLinks = links;
    if (links.rj45) {
      entry.lastRj45 = links.rj45;
      reading.rj45 = links.rj45;
    }
    linkTrace(entry, links);
  }
  railTrace(entry);
  if (links) followLinks(entry, [links.a, links.b], Date.now());
}

/** The registers mean nothing while the PHY tests a cable: the last links stand meanwhile. */
function linksOf(entry: UnitEntry): LinkReading | null {
  if (entry.lastLinks && cableTestRuns(entry)) return entry.lastLinks;
  const read = device.links(entry.device);
  return read && debounce(entry, read);
}

/**
 * A port that was up is down only when two samples in a row say so: a 10 Gb/s port reads down for an
 * instant on every stray control byte. A port that comes up is never delayed.
 */
function debounce(entry: UnitEntry, read: LinkReading): LinkReading {
  const doubt = { a: false, b: false };
  for (const port of ["a", "b"] as const) {
    doubt[port] = !read[port] && Boolean(entry.lastLinks?.[port]) && !entry.linkDoubt?.[port];
  }
  entry.linkDoubt = doubt;
  return { ...read, a: read.a || doubt.a, b: read.b || doubt.b };
}

function followLinks(entry: UnitEntry, up: PerPort<boolean>, now: number): void {
  entry.linkClock ??= [stoppedClock(), stoppedClock()];
  for (const port of BOTH) {
    const clock = entry.linkClock[port];
    if (up[port] && clock.upSince === 0) {
      clock.upSince = now;
      if (clock.downAt !== 0) clock.lastDownMs = now - clock.downAt;
      clock.downAt = 0;
      logEvent(entry, PORTS[port], "Link up");
    } else if (!up[port] && clock.upSince !== 0) {
      clock.upSince = 0;
      clock.downAt = now;
      logEvent(entry, PORTS[port], "Link down");
    }
  }
}

function stoppedClock(): LinkClock {
  return { upSince: 0, downAt: 0, lastDownMs: 0 };
}

function clockReading(entry: UnitEntry, now: number): Reading["linkClock"] {
  const [a, b] = entry.linkClock ?? [stoppedClock(), stoppedClock()];
  const read = ({ upSince, lastDownMs }: LinkClock) => ({
    upMs: upSince === 0 ? 0 : now - upSince,
    lastDownMs,
  });
  return [read(a), read(b)];
}

/** The FPGA's own time of the counter latch, from this bitstream on. */
const FPGA_COUNTER_STAMP = 469;
const REG_COUNTER_STAMP = 0x3248;

function readCounterStamp({ info, device: unit }: UnitEntry, reading: Reading): void {
  if (!info.tenG || (info.fpga ?? 0) < FPGA_COUNTER_STAMP) return;
  const bytes = device.fpgaPeek(unit, REG_COUNTER_STAMP, 8);
  if (bytes?.length === 8) {
    reading.countersStamp = Number(Buffer.from(bytes).readBigUInt64LE());
  }
}

const SPEED_PERIOD_MS = 5000;

function readSpeed(entry: UnitEntry, reading: Reading): void {
  if (due(entry, "speed", SPEED_PERIOD_MS)) {
    reading.speedMode = device.speedMode(entry.device);
    if (reading.speedMode) entry.lastSpeedMode = reading.speedMode;
  } else if (entry.lastSpeedMode) {
    reading.speedMode = entry.lastSpeedMode;
  }
  const [a = null, b = null] = reading.speedMode ?? [];
  const now: PerPort<boolean | null> = [a, b];
  for (const port of BOTH) {
    const was = entry.lastSpeed?.[port] ?? null;
    if (was !== null && now[port] !== null && now[port] !== was) {
      logEvent(entry, PORTS[port], `Speed changed to ${now[port] ? 1 : 10} Gb/s`);
    }
  }
  entry.lastSpeed = now;
}

/** True when the group was never read for the unit or its period has passed; it then counts as read. */
export function due(entry: UnitEntry, group: string, periodMs: number): boolean {
  entry.dueAt ??= {};
  const now = Date.now();
  const last = entry.dueAt[group];
  if (last !== undefined && now - last < periodMs) return false;
  entry.dueAt[group] = now;
  return true;
}

const MODULE_PASSES = 5;

function readModules(entry: UnitEntry, reading: Reading): void {
  entry.modTick = (entry.modTick ?? 0) + 1;
  if (entry.modTick % MODULE_PASSES === 0) {
    const was = entry.lastMod;
    const now: PerPort<boolean> = [hasModule(entry, 0), hasModule(entry, 1)];
    for (const port of BOTH) {
      if (was && was[port] !== now[port]) {
        logEvent(entry, PORTS[port], now[port] ? "Module inserted" : "Module removed");
      }
    }
    entry.lastMod = now;
  }
  if (entry.lastMod) reading.modules = [...entry.lastMod];
}

/** An empty cage's bus reads all zeros or all ones. */
function hasModule(entry: UnitEntry, port: number): boolean {
  const head = device.sfpRead(entry.device, port, 0, 0, 2);
  return head?.some((byte) => byte !== 0x00 && byte !== 0xff) ?? false;
}

export function watchingBurst(entry: UnitEntry): boolean {
  return features.stateOf(entry).microburst.includes(true);
}

/** The first bitstreams that give the detectors' figures through registers, and the last. */
const FPGA_DETECTOR = 353;
const FPGA_SUMMARY = 385;
const FPGA_SENDERS = 389;
/** From this one on they travel in the stream, and nowhere else. */
const FPGA_STREAM = 466;

function readDetectors(entry: UnitEntry, reading: Reading): void {
  const fpga = entry.info.fpga ?? 0;
  if (fpga >= FPGA_STREAM) {
    streamlink.streamPoll(entry, reading);
    if (watchingBurst(entry)) streamlink.linkReading(entry, reading);
    return;
  }
  if (fpga >= FPGA_DETECTOR) {
    reading.microburstAt = Date.now();
    reading.microburst = features.reconcile(entry, [
      device.microburst(entry.device, 0),
      device.microburst(entry.device, 1),
    ]);
    readBursts(entry, reading);
  }
  if (fpga >= FPGA_SUMMARY) {
    reading.summary = [
      device.microburstSummary(entry.device, 0),
      device.microburstSummary(entry.device, 1),
    ];
  }
  if (fpga >= FPGA_SENDERS) readSenders(entry, reading);
}

const BURSTS_PER_PASS = 6;

/** The bursts that the unit recorded since the last pass. */
function readBursts(entry: UnitEntry, reading: Reading): void {
  const ring = device.microburstRing(entry.device);
  if (!ring) return;
  reading.ring = ring;
  reading.events = [];
  entry.seen ??= [0, 0];
  for (const port of BOTH) {
    const last = ring.written[port] ?? 0;
    // The first look starts at the oldest burst that the unit can still hold.
    if (entry.seen[port] === 0) entry.seen[port] = Math.max(0, last - ring.depth);
    const end = Math.min(last, entry.seen[port] + BURSTS_PER_PASS);
    while (entry.seen[port] < end) {
      entry.seen[port]++;
      const burst = device.microburstEvent(entry.device, port, entry.seen[port]);
      if (burst) reading.events.push(burst);
    }
  }
}

/** The sender tables of the seconds finished since the last pass, stamped a second apart. */
function readSenders(entry: UnitEntry, reading: Reading): void {
  reading.senders = [];
  entry.srcSeq ??= [null, null];
  for (const port of BOTH) {
    const newest = device.microburstSources(entry.device, port);
    const last = entry.srcSeq[port]?.seq ?? null;
    if (!newest?.valid || newest.sequence === last) continue;
    const missed = last === null ? 1 : (newest.sequence - last) & 0xffff;
    for (let back = Math.min(missed, newest.depth) - 1; back >= 1; back--) {
      const older = device.microburstSources(entry.device, port, back);
      if (older?.valid) reading.senders.push({ ...older, port, at: reading.at - back * 1000 });
    }
    reading.senders.push({ ...newest, port, at: reading.at });
    entry.srcSeq[port] = { seq: newest.sequence, ts: 0 };
  }
}

function readCapture(entry: UnitEntry, reading: Reading): void {
  const handle = entry.ddHandle;
  if (!memcapture.hasHandle(handle)) {
    findHandle(entry);
    return;
  }
  reading.capture = capture.ddStatus(handle);
  const running = reading.capture?.running ?? false;
  if (entry.lastCapturing !== undefined && entry.lastCapturing !== running) {
    logEvent(entry, "Capture", running ? "Capture started" : "Capture stopped");
  }
  if (!running) entry.statsBase = undefined;
  entry.lastCapturing = running;

  if (entry.info.gps) reading.timing = capture.timingStatus(handle);
  readCaptureState(entry, handle, reading);
  if (running && !driverAtLeast(entry, STATS_DRIVER)) pushCaptureStats(entry, handle, reading);
}

/** The library knows a unit's handle about a second after it lists the unit. */
function findHandle(entry: UnitEntry): void {
  if (entry.ddPending) return;
  entry.ddPending = true;
  memcapture
    .ddHandleOf(entry)
    .catch(() => {})
    .finally(() => {
      entry.ddPending = false;
    });
}

/** The capture that runs on the unit, whichever program started it. */
function readCaptureState(entry: UnitEntry, handle: number, reading: Reading): void {
  const state = capture.captureState(handle);
  if (!state) return;
  const { mac } = entry.info;
  const inMemory = state.kind === "memory";
  const isOurs = inMemory && memcapture.ownsCapture(mac, entry);
  const orphan = inMemory && !isOurs && !capturelock.heldElsewhere(mac);
  reading.captureState = { ...state, kind: isOurs ? "none" : state.kind, orphan };

  const elsewhere = inMemory && !isOurs && !reading.capture?.running;
  if (entry.lastOther !== undefined && entry.lastOther !== elsewhere) {
    const message = elsewhere
      ? "A capture started outside the Manager"
      : "The capture outside the Manager stopped";
    logEvent(entry, "Capture", message);
  }
  entry.lastOther = elsewhere;
}
