/** A port's traffic from one reading of the unit's counters to the next. */

import { AROUND_A_FRAME, PORT_SLOTS } from "../../core/shared/counters.ts";
import { type PerPort, type PortIndex, RJ45_BPS } from "../../core/shared/ports.ts";
import type { CopperLink, Reading } from "../../core/shared/reading.ts";
import { portRateBps } from "./ui/units.ts";

/** Figures further apart say nothing about now. */
const LONGEST_S = 30;
/** Counts may be a second older than their reading: a speed told with one of the last may be theirs. */
export const LAST_TOLD = 3;
/** Where the detector's count of bytes begins again. */
export const WIRE_COUNT_WRAPS = 2 ** 32;

export type Bank = readonly number[];

export interface Counts {
  /** Of the right length and undamaged: the three sizes together. */
  readonly valid: number;
  /** With a CRC error. */
  readonly invalid: number;
  readonly bytes: number;
  readonly lt64: number;
  readonly mid: number;
  readonly gt1518: number;
}

export interface Interval {
  readonly counts: Counts;
  readonly seconds: number;
  /** In percent of the line rate. */
  readonly load: number;
}

/** What a port has counted since an earlier bank, or since the unit started. */
export function countsSince(bank: Bank, port: PortIndex, earlier: Bank | null): Counts {
  const slots = PORT_SLOTS[port];
  const count = (slot: number) => Math.max(0, (bank[slot] ?? 0) - (earlier?.[slot] ?? 0));
  const [valid, lt64, gt1518] = [count(slots.valid), count(slots.under64), count(slots.over1518)];
  const mid = Math.max(0, valid - lt64 - gt1518);
  return { valid, invalid: count(slots.crcErrors), bytes: count(slots.bytes), lt64, mid, gt1518 };
}

/** One reading's figures, each with the instant at which it was counted, in seconds. */
interface Figures {
  readonly bank: Bank;
  readonly readAt: number;
  readonly countedAt: number;
  /** `countedAt` is of the unit's own clock. */
  readonly isStamped: boolean;
  readonly detectedAt: number;
  /** The detector's count of bytes on the wire; null where it says nothing. */
  readonly wire: PerPort<number | null>;
}

function figuresOf(reading: Reading, bank: Bank): Figures {
  const { at, countersStamp, countersAt, microburst, microburstAt } = reading;
  const isStamped = countersStamp !== undefined;
  return {
    bank,
    readAt: at / 1000,
    countedAt: isStamped ? countersStamp / 1e9 : (countersAt ?? at) / 1000,
    isStamped,
    detectedAt: (microburstAt ?? at) / 1000,
    wire: [microburst?.[0]?.wireBytes ?? null, microburst?.[1]?.wireBytes ?? null],
  };
}

export class Traffic {
  private last: Figures | null = null;
  /** As last told: a port that goes down has counted at the speed that it had. */
  private speed: Pick<Reading, "speedMode" | "rj45"> = {};
  /** The SFP ports' speeds as told with the last counts. */
  private modes: readonly Reading["speedMode"][] = [];

  /** As of the last reading that held counters. */
  get bank(): Bank | null {
    return this.last?.bank ?? null;
  }

  private learnSpeed({ speedMode, rj45 }: Reading): void {
    const before = this.speed.rj45;
    const copper = (port: PortIndex, told: PerPort<CopperLink>) =>
      told[port].speed in RJ45_BPS ? told[port] : (before?.[port] ?? told[port]);
    this.speed = {
      speedMode: speedMode ?? this.speed.speedMode,
      rj45: rj45 ? [copper(0, rj45), copper(1, rj45)] : before,
    };
  }

  /** The fastest that the counts may have come at: by a slower one, they would seem to fill the link. */
  private rateOf(port: PortIndex): number {
    const { rj45 } = this.speed;
    return Math.max(...this.modes.map((speedMode) => portRateBps({ rj45, speedMode }, port)));
  }

  /** Null for a reading that has no counters, or none that follow the last ones. */
  take(reading: Reading): PerPort<Interval> | null {
    this.learnSpeed(reading);
    if (!reading.counters) return null;
    this.modes = [...this.modes, this.speed.speedMode].slice(-LAST_TOLD);
    const before = this.last;
    const now = figuresOf(reading, reading.counters);
    this.last = now;
    if (!before || before.isStamped !== now.isStamped) return null;
    const seconds = now.countedAt - before.countedAt;
    // the clock of the counts stands still while the computer sleeps, and the unit counts on
    const apart = Math.max(seconds, now.readAt - before.readAt);
    if (seconds <= 0 || apart > LONGEST_S) return null;

    const interval = (port: PortIndex): Interval => {
      const counts = countsSince(now.bank, port, before.bank);
      const rate = this.rateOf(port);
      const detected = reading.microburst?.[port]?.enabled;
      const tells = detected && !isBehind(reading, port);
      const measured = tells ? detectedLoad(before, now, port, rate) : null;
      const onWire = counts.bytes + AROUND_A_FRAME * (counts.valid + counts.invalid);
      const load = measured ?? onWire / (seconds * rate);
      return { counts, seconds, load: Math.min(100, 100 * load) };
    };
    return [interval(0), interval(1)];
  }
}

/** The detectors' clock goes by the port that told more seconds: the other one's count lacks some. */
const isBehind = ({ summaries }: Reading, port: PortIndex): boolean =>
  !!summaries?.some((seconds) => seconds.length > summaries[port].length);

/** Null when the detector has nothing new, or may have counted past its end more than once. */
function detectedLoad(before: Figures, now: Figures, port: PortIndex, rate: number): number | null {
  const [from, to] = [before.wire[port], now.wire[port]];
  const most = (now.detectedAt - before.detectedAt) * rate;
  if (from === null || to === null || most <= 0 || most >= WIRE_COUNT_WRAPS) return null;
  return (to >= from ? to - from : to - from + WIRE_COUNT_WRAPS) / most;
}
