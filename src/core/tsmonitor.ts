/**
 * The timestamp stability monitor: how evenly a unit stamps evenly spaced frames, and where the edges
 * of its second references fall on the scale of its timestamps. A run lasts for hours.
 */

import { insist } from "../main/capture/refusals.ts";
import * as device from "../main/device/index.ts";
import { blockReader } from "./memcapture/blockreader.ts";
import * as memcapture from "./memcapture.ts";
import type { MonitorConfig, Reference, Spread, StabilitySnapshot } from "./shared/stability.ts";
import type { SyncSource } from "./shared/unitrecords.ts";
import { wording } from "./shared/wording.ts";
import { startFrames } from "./tsmonitor/generator.ts";
import { LATCH_BYTES, Latches } from "./tsmonitor/latches.ts";
import { deviations, Spacing } from "./tsmonitor/spacing.ts";
import { Stat } from "./tsmonitor/stats.ts";
import {
  hasTimingBoard,
  readNtpMode,
  readOverride,
  readStatus,
  STATUS,
  syncSource,
  type TimedUnit,
} from "./tsmonitor/sync.ts";

export { udpFrame } from "./tsmonitor/generator.ts";
export {
  canForce,
  OVERRIDES,
  REG_SYNC_OVR,
  readOverride,
  syncSource,
  syncState,
} from "./tsmonitor/sync.ts";

/** The bitstreams that latch the timestamp, and that also do so for the external PPS. */
export const LATCH_FPGA = 484;
const EXT_LATCH_FPGA = 485;

/** Which reference the latch shows, and whether a PPS is kept from taking over. */
export const REG_TSL_CTRL = 0x0184;
export const HOLD_TAKEOVER = 0x02;
const WINDOW_BITS: Record<Reference, number> = { host: 0x00, gps: 0x01, ext: 0x04 };
const ANY_WINDOW = 0x05;
const REG_TSL = 0x01f6;

/** Each register access blocks for long, and an edge comes once a second. */
const LATCH_EVERY_MS = 500;
const SYNC_EVERY_MS = 2000;
const READS_PER_STEP = 16;
/** A new source of the timestamps has set them right by then. */
const STEP_MS = 3000;
/** What counts at last is worked off in so many steps: all at once would hold up the process. */
const SPREAD_STEPS = 20;

const NOT_ARMED = wording(
  "the memory capture would not arm - is a capture already running on this device?",
);

/** The slowest run has a hundred frames a second. */
const SILENCE_MS = 5000;
const SILENT = wording(
  "no frames arrive - check the cable, and whether this unit captures its ports",
);

const SYNC_KEYS: readonly SyncSource["key"][] = ["host", "gps", "ext", "none"];

export interface MonitoredUnit extends memcapture.CaptureUnit, TimedUnit {
  readonly info: memcapture.CaptureUnit["info"] & TimedUnit["info"];
}

const perSource = <Value>(make: (key: SyncSource["key"]) => Value) =>
  Object.fromEntries(SYNC_KEYS.map((key) => [key, make(key)])) as Record<SyncSource["key"], Value>;

/** All times are those of the process: the host's clock may be set during a run. */
export class TsMonitor<Unit extends MonitoredUnit> {
  running = false;
  error: string | null = null;
  readonly config: MonitorConfig;
  readonly latches: boolean;
  readonly extLatch: boolean;
  readonly #read = blockReader();

  // what a reset starts anew
  #startedAt = 0;
  /** When the last frame came. */
  #heardAt = 0;
  #interfaces = new Map<number, Spacing>();
  #references = new Latches(0);
  #bySource = perSource(() => new Stat(0));
  #syncKey: SyncSource["key"] | null = null;
  /**
   * What was measured since the source of the timestamps was last looked up. It counts once that is
   * found unchanged: another source makes them take a step.
   */
  #unproven: (() => void)[] = [];
  /** What counts now, and is still to be added to the figures. */
  #proven: (() => void)[] = [];
  #provenAStep = 0;

  #genRunning = false;
  /** The latch control as the unit had it, and as the run wants it. */
  #ctrl0 = 0;
  #ctrl = 0;
  #holdUntil = 0;
  #nextLatch = 0;
  #nextSync = 0;
  #ntp = false;
  #override = 0;
  #tieSpan = 600;

  constructor(
    readonly unit: Unit,
    /** Whose generator sends the traffic; null when it comes from elsewhere, or the unit has gone. */
    public gen: Unit | null,
    { rate, ports = "both", holdTakeover, window = 4000, capture = true }: Partial<MonitorConfig>,
  ) {
    this.config = {
      rate: Math.max(1, Number(rate) || 1000),
      ports,
      holdTakeover: Boolean(holdTakeover),
      window,
      capture: Boolean(capture),
    };
    const fpga = unit.info.fpga ?? 0;
    this.latches = fpga >= LATCH_FPGA;
    this.extLatch = fpga >= EXT_LATCH_FPGA;
    this.reset();
  }

  /** Throws why the run could not begin; the units are then as they were. */
  async start(): Promise<void> {
    const { unit, config } = this;
    if (this.latches) {
      this.#ctrl0 = insist(() => device.fpgaPeek(unit.device, REG_TSL_CTRL))?.[0] ?? 0;
      this.#ctrl = this.#ctrl0 & ~(ANY_WINDOW | HOLD_TAKEOVER);
      if (config.holdTakeover) this.#ctrl |= HOLD_TAKEOVER;
      device.fpgaPoke(unit.device, REG_TSL_CTRL, [this.#ctrl]);
    }
    try {
      if (config.capture) await this.#startCapture();
    } catch (failure) {
      this.#leaveUnits();
      throw failure;
    }
    this.running = true;
    this.reset();
  }

  async #startCapture(): Promise<void> {
    const { unit, gen, config } = this;
    // Asked before the generator sends: a capture that runs would get its frames.
    if (await memcapture.captureRefusal(unit)) throw new Error(NOT_ARMED);
    if (gen) {
      this.#genRunning = true;
      startFrames(gen.device, config);
    }
    if (!(await memcapture.memStart(unit))) throw new Error(NOT_ARMED);
  }

  async stop(): Promise<void> {
    if (!this.running) return;
    this.running = false;
    this.#leaveUnits();
    if (this.config.capture) await memcapture.memStop(this.unit);
  }

  /** Frames would go on for weeks, and a takeover that was held off would stay so. */
  #leaveUnits(): void {
    if (this.gen && this.#genRunning) device.pktgenStop(this.gen.device, 0);
    this.#genRunning = false;
    if (this.latches) {
      const control = this.#ctrl0 & ~HOLD_TAKEOVER;
      insist(() => device.fpgaPoke(this.unit.device, REG_TSL_CTRL, [control]));
    }
  }

  /** Drops every figure and counts from now on. */
  reset(): void {
    const { window } = this.config;
    this.#startedAt = performance.now();
    this.#heardAt = this.#startedAt;
    this.#interfaces = new Map();
    this.#references = new Latches(window);
    this.#bySource = perSource(() => new Stat(Math.min(window, 3600)));
    this.#syncKey = null;
    this.#unproven = [];
    this.#proven = [];
  }

  /** Takes no frames for so long, because the timestamps make a step. */
  hold(ms: number): void {
    this.#holdUntil = Math.max(this.#holdUntil, performance.now() + ms);
    this.#unproven = [];
    this.#proven = [];
    for (const spacing of this.#interfaces.values()) spacing.interrupt();
    this.#references.interrupt();
  }

  step(): void {
    if (!this.running) return;
    if (this.config.capture) this.#readFrames();
    if (this.latches && performance.now() >= this.#nextLatch) this.#readLatches();
    for (const count of this.#proven.splice(0, this.#provenAStep)) count();
  }

  #readFrames(): void {
    const held = performance.now() < this.#holdUntil;
    for (let reads = 0; reads < READS_PER_STEP; reads++) {
      const bytes = memcapture.memRead(this.unit);
      if (!bytes?.length) return;
      const frames: (readonly [iface: number, ts: bigint])[] = [];
      this.#read(bytes, (_frame, iface, high, low) => {
        this.#heardAt = performance.now();
        if (!held) frames.push([iface, (BigInt(high) << 32n) | BigInt(low)]);
      });
      this.#measured(() => {
        for (const [iface, ts] of frames) this.#frame(iface, ts);
      });
    }
  }

  /** A unit without latches has nothing that would tell a change of the source. */
  #measured(count: () => void): void {
    if (this.latches) this.#unproven.push(count);
    else count();
  }

  #frame(iface: number, ts: bigint): void {
    let spacing = this.#interfaces.get(iface);
    if (!spacing) {
      spacing = new Spacing(this.config.window);
      this.#interfaces.set(iface, spacing);
    }
    const delta = spacing.arrive(ts);
    if (delta !== null && this.#syncKey) this.#bySource[this.#syncKey].add(delta);
  }

  #readLatches(): void {
    const { unit } = this;
    const now = performance.now();
    this.#nextLatch = now + LATCH_EVERY_MS;
    const status = readStatus(unit);
    const looksAtAll = now >= this.#nextSync;
    if (looksAtAll) {
      this.#nextSync = now + SYNC_EVERY_MS;
      this.#ntp = readNtpMode(unit);
      this.#override = readOverride(unit);
    }
    const { key } = syncSource(status, this.#ntp, hasTimingBoard(unit), this.#override);
    if (this.#syncKey !== null && key !== this.#syncKey) this.hold(STEP_MS);
    else if (looksAtAll) {
      this.#proven.push(...this.#unproven.splice(0));
      this.#provenAStep = Math.ceil(this.#proven.length / SPREAD_STEPS);
    }
    this.#syncKey = key;
    this.#latch("host");
    if (status & STATUS.gpsSeen) this.#latch("gps");
    if (status & STATUS.extSeen && this.extLatch) this.#latch("ext");
    this.#measured(() => this.#references.comparePairs());
  }

  #latch(key: Reference): void {
    const { device: unit } = this.unit;
    device.fpgaPoke(unit, REG_TSL_CTRL, [this.#ctrl | WINDOW_BITS[key]]);
    const latch = device.fpgaPeek(unit, REG_TSL, LATCH_BYTES);
    const at = performance.now();
    this.#measured(() => this.#references.take(key, latch, at));
  }

  /** `bins` is how many a histogram should have, `tieSpan` how many seconds of arrivals are shown. */
  snapshot(bins = 31, tieSpan = this.#tieSpan): StabilitySnapshot {
    this.#tieSpan = tieSpan;
    const { unit, latches, config, running } = this;
    const status = readStatus(unit);
    const ntpMode = readNtpMode(unit);
    const timingBoard = hasTimingBoard(unit);
    const isSet = (bits: number) => (status & bits) !== 0;
    // The board's 200 MHz stamp the frames, or the unit's own 156.25 MHz.
    const quantum = timingBoard && (!ntpMode || isSet(STATUS.takeover)) ? 5 : 6.4;
    const gpsSeen = isSet(STATUS.gpsSeen);
    const extSeen = isSet(STATUS.extSeen);
    const signal = (key: Reference, seen: boolean) =>
      this.#references.signal(key, seen, bins, quantum);
    return {
      running,
      error: this.error ?? (this.#isSilent() ? SILENT : null),
      seconds: (performance.now() - this.#startedAt) / 1000,
      config,
      latches,
      quantum,
      source: {
        ppsDetected: isSet(STATUS.gpsPps),
        extDetected: isSet(STATUS.extPps),
        locked: isSet(STATUS.locked),
        gpsTakeover: isSet(STATUS.takeover),
        gpsSeen,
        extSeen,
        ntpMode,
      },
      sync: syncSource(status, ntpMode, timingBoard, readOverride(unit)),
      frames: [...this.#interfaces]
        .sort(([a], [b]) => a - b)
        .map(([iface, spacing]) => spacing.view(iface, bins, tieSpan, quantum)),
      signals: {
        host: signal("host", false),
        gps: signal("gps", gpsSeen),
        ext: signal("ext", extSeen),
      },
      pairs: this.#references.pairs(bins, quantum),
      adjust: this.#adjust(),
    };
  }

  #isSilent(): boolean {
    const { running, config } = this;
    return running && config.capture && performance.now() - this.#heardAt >= SILENCE_MS;
  }

  #adjust(): StabilitySnapshot["adjust"] {
    const [first] = this.#interfaces.values();
    const period = first ? first.stat.mean : null;
    const spreads = perSource<Spread>((key) => deviations(this.#bySource[key], period));
    return { period, ...spreads };
  }
}
