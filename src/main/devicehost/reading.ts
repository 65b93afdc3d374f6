/**
 * One unit's reading. Every register read blocks for some 13 ms, so what changes slowly is read on a
 * period of its own and carried in between, and the order of the reads is part of the result.
 */

import * as capturelock from "../../core/capturelock.ts";
import { driverAtLeast, STATS_DRIVER } from "../../core/gates.ts";
import * as memcapture from "../../core/memcapture.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { BOTH, type PerPort } from "../../core/shared/ports.ts";
import type { Reading } from "../../core/shared/reading.ts";
import { wording } from "../../core/shared/wording.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import * as features from "../features.ts";
import { pushCaptureStats } from "./capturetexts.ts";
import { readCounters } from "./counters.ts";
import { readDetectors } from "./detectors.ts";
import { captureOver, isOwn } from "./diskcapture.ts";
import { followCapture, takeEnds } from "./diskrun.ts";
import { due, SPEED_PERIOD_MS } from "./due.ts";
import type { UnitEntry } from "./entry.ts";
import { logEvent, PORTS, takeFresh } from "./events.ts";
import { clockReading, readLinks } from "./links.ts";

/** Charges the time since the last call; throws once the unit's firmware is being written. */
export type Lap = (group: "links" | "counters" | "speed" | "stream" | "capture") => void;

/** What the readings found last: it is carried until its time has come again, or compared. */
export interface LastFound {
  speedMode?: PerPort<boolean>;
  /** Per port true at 1 Gb/s, false at 10 Gb/s, null when not known. */
  speed: PerPort<boolean | null>;
  modules?: PerPort<boolean>;
  /** The module in the port's cage was not to be read when last looked for. */
  unread?: PerPort<boolean>;
  /** Readings of a 10 Gb/s unit so far. */
  modTick: number;
  /** A capture ran that was started outside the Manager. */
  other?: boolean;
}

function lastOf(entry: UnitEntry): LastFound {
  entry.lastFound ??= { speed: [null, null], modTick: 0 };
  return entry.lastFound;
}

export function readUnit(entry: UnitEntry, lap: Lap): Reading {
  const reading: Reading = { id: entry.info.id, at: Date.now() };
  try {
    reading.tunnel = tunnelend.status(entry);
    readGenerator(entry, reading);
    readMode(entry, reading);
    readDevice(entry, reading, lap);
  } catch (failure) {
    reading.error = messageOf(failure);
  }
  try {
    lap("capture");
    readCapture(entry, reading);
  } catch {
    // The reading goes up with what it holds.
  }
  const fresh = takeFresh(entry);
  if (fresh) reading.log = fresh;
  return reading;
}

const GENERATOR_PERIOD_MS = 5000;

/**
 * The capture firmware has no generator, and its status register reads as running. The answer is not
 * carried: the window asks, too, and has seen a run end that was still under way here.
 */
function readGenerator(entry: UnitEntry, reading: Reading): void {
  if (entry.info.fpgaKind !== "generator") return;
  if (!due(entry, "generator", GENERATOR_PERIOD_MS)) return;
  const status = device.pktgenStatus(entry.device, 0);
  if (status) reading.pktgen = status;
}

/** What the unit does with its ports, and with the frames it captures. */
function readMode(entry: UnitEntry, reading: Reading): void {
  const found = memcapture.hasHandle(entry.ddHandle) && capture.featuresGet(entry.ddHandle);
  if (!found) return;
  reading.block = found;
  reading.inline = found.InlineMode === 1;
  reading.portsOff = [found.DisablePortA === 1, found.DisablePortB === 1];
}

function readDevice(entry: UnitEntry, reading: Reading, lap: Lap): void {
  lap("links");
  readLinks(entry, reading, lap);
  const cable = entry.cableTests?.automatic;
  if (cable) {
    reading.cableTest = [...cable.result];
    reading.cableTestRunning = cable.running;
  }
  reading.linkClock = clockReading(entry);
  lap("links");

  // Rates are taken between these reads, so they stay at one early point of every pass.
  readCounters(entry, reading);
  lap("counters");

  if (!entry.info.tenG) return;
  readSpeed(entry, reading);
  lap("speed");
  readModules(entry, reading);
  readDetectors(entry, reading);
  lap("stream");
  reading.features = features.stateOf(entry);
}

function readSpeed(entry: UnitEntry, reading: Reading): void {
  const last = lastOf(entry);
  if (due(entry, "speed", SPEED_PERIOD_MS)) {
    reading.speedMode = device.speedMode(entry.device);
    if (reading.speedMode) last.speedMode = reading.speedMode;
  } else if (last.speedMode) {
    reading.speedMode = last.speedMode;
  }
  const [a = null, b = null] = reading.speedMode ?? [];
  const now: PerPort<boolean | null> = [a, b];
  for (const port of BOTH) {
    const was = last.speed[port];
    if (was !== null && now[port] !== null && now[port] !== was) {
      const speed = now[port] ? "1" : "10";
      logEvent(entry, PORTS[port], wording("Speed changed to {speed} Gb/s"), { speed });
      entry.detectorRates = undefined; // they follow the links
    }
  }
  last.speed = now;
}

const MODULE_PASSES = 5;

function readModules(entry: UnitEntry, reading: Reading): void {
  const last = lastOf(entry);
  last.modTick++;
  if (last.modTick % MODULE_PASSES === 0) {
    const was = last.modules;
    const [a, b] = [hasModule(entry, 0), hasModule(entry, 1)];
    if (a === undefined || b === undefined) return;
    const now: PerPort<boolean> = [a, b];
    for (const port of BOTH) {
      if (was && was[port] !== now[port]) {
        const message = wording(now[port] ? "Module inserted" : "Module removed");
        logEvent(entry, PORTS[port], message);
      }
    }
    last.modules = now;
  }
  if (last.modules) reading.modules = [...last.modules];
}

/** An empty cage may refuse each read, one with a module refuses one now and then. */
function hasModule(entry: UnitEntry, port: 0 | 1): boolean | undefined {
  const last = lastOf(entry);
  last.unread ??= [false, false];
  const wasUnread = last.unread[port];
  const head = device.sfpRead(entry.device, port, 0, 0, 2);
  last.unread[port] = head === null;
  if (head) return !device.isEmptyCage(head);
  return wasUnread ? false : last.modules?.[port];
}

function readCapture(entry: UnitEntry, reading: Reading): void {
  const handle = entry.ddHandle;
  if (!memcapture.hasHandle(handle)) {
    // The library knows a unit's handle about a second after it lists the unit.
    memcapture.ddHandleOf(entry).catch(() => {});
    return;
  }
  reading.capture = capture.ddStatus(handle);
  const running = reading.capture?.running ?? false;
  followCapture(entry, reading.capture);
  if (reading.capture && !running) captureOver(entry);
  if (running && !isOwn(entry)) reading.othersCapture = true;
  const ends = takeEnds(entry);
  if (ends) reading.captureEnds = ends;

  if (entry.info.gps) reading.timing = capture.timingStatus(handle);
  readCaptureState(entry, handle, reading);
  if (running && !driverAtLeast(entry, STATS_DRIVER)) pushCaptureStats(entry, handle, reading);
}

/** The capture that runs on the unit, whichever program started it. */
function readCaptureState(entry: UnitEntry, handle: number, reading: Reading): void {
  const state = capture.captureState(handle);
  if (!state) return;
  const { mac } = entry.info;
  const isOthers = state.kind === "memory" && !memcapture.ownsCapture(mac, entry);
  const isHeld = capturelock.heldElsewhere(mac);
  // What a tunnel endpoint watches is no capture to the user, whichever program runs it.
  const inMemory = isOthers && (isHeld || !tunnelend.watchedElsewhere(mac));
  const kind = state.kind === "memory" && !inMemory ? "none" : state.kind;
  const mirrored = isHeld && !inMemory;
  reading.captureState = { ...state, kind, orphan: inMemory && !isHeld, mirrored };

  const last = lastOf(entry);
  const elsewhere = mirrored || (inMemory && !reading.capture?.running);
  if (last.other !== undefined && last.other !== elsewhere) {
    const message = wording(
      elsewhere
        ? "A capture started outside the Manager"
        : "The capture outside the Manager stopped",
    );
    logEvent(entry, "Capture", message);
  }
  last.other = elsewhere;
}
