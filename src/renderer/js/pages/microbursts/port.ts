/** What one port's detector has found, as far as the readings told. */

import { CLOCKS_PER_SECOND, WINDOW_CLOCKS } from "../../../../core/shared/detectorclock.ts";
import type {
  DetectorStatus,
  SecondSummary,
  SenderRow,
} from "../../../../core/shared/microburst.ts";
import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import { isSetBack } from "../../clocksetback.ts";
import { LAST_TOLD, WIRE_COUNT_WRAPS } from "../../traffic.ts";
import { linkOf, ONE_GIG, type Rate, rateOf, TEN_GIG } from "./burstspeed.ts";
import { BINS, type WindowScale } from "./detector.ts";

/** A second that the detector finished, and when it is drawn: seconds since the epoch. */
export interface TimedSecond {
  readonly at: number;
  readonly second: SecondSummary;
  readonly rate: Rate;
}

/** In percent of the link: the bandwidth, and the peak over each window. */
export type Load = [bandwidth: number, ...peaks: number[]];

/**
 * Each bin ends at twice the duration of the one before. The bins of 1 Gb/s last eight times longer, so
 * the first of them is the fourth of 10 Gb/s.
 */
const BINS_TO_1G = 3;
const firstBin = (scale: WindowScale) => (scale === 8 ? BINS_TO_1G : 0);

const percent = (part: number, whole: number) => Math.min(100, (100 * part) / whole);

export function loadOf({ second, rate: { bpc, winScale } }: TimedSecond): Load {
  const { wireBytes, winPeakBytes = [] } = second;
  const peaks = WINDOW_CLOCKS.map((clocks, k) =>
    percent(winPeakBytes[k] ?? 0, clocks * winScale * bpc),
  );
  return [percent(wireBytes, CLOCKS_PER_SECOND * bpc), ...peaks];
}

export class DetectorPort {
  readonly letter: "A" | "B";
  /** What the switch was last asked for, until a reading reports the detector in that state. */
  wanted: boolean | null = null;
  watching = false;
  /** The user switched the detector off on this page, and it has not run since. */
  isOffByClick = false;
  /** Whether the port tells the gaps between its frames; null until its first second. */
  ifgSeen: boolean | null = null;
  /** What the detector measures against. */
  rate = TEN_GIG;
  /** The user has it measure against 1 Gb/s. */
  isForced = false;
  /** The speed of the port's own link. */
  private link = TEN_GIG;

  /**
   * The bursts since the port was last cleared, by duration: in the bins of 10 Gb/s, and behind them
   * in the three longer ones that only 1 Gb/s has.
   */
  hist: number[] = [];
  /** Whether some of them are in the last bin of 10 Gb/s, which has no end. */
  hasEndless = false;
  secBursts = 0;
  /** The share of the last second at 100 % of the link, in percent; null until one is told. */
  lastSat: number | null = null;

  /** The rates told with the last seconds. A second is told late, and may have run at an earlier one. */
  private rates: readonly Rate[] = [];
  /** The same of the port's own link. */
  private links: readonly Rate[] = [];
  private written: number | null = null;
  private lastSeq = -1;
  private lastTick = 0;
  private prev: { readonly at: number; readonly wire: number; readonly bpc: number } | null = null;

  constructor(readonly index: PortIndex) {
    this.letter = index === 0 ? "A" : "B";
    this.clear();
  }

  takeRate(
    { bytesPerClock, windowScale = 1, forced }: DetectorStatus,
    speedMode: Reading["speedMode"],
  ): void {
    this.rate = { bpc: bytesPerClock, winScale: windowScale };
    this.isForced = forced ?? this.isForced;
    if (!forced) this.link = this.rate;
    else if (speedMode) this.link = speedMode[this.index] ? ONE_GIG : TEN_GIG;
  }

  clear(): void {
    this.hist = Array<number>(BINS + BINS_TO_1G).fill(0);
    this.hasEndless = false;
    this.secBursts = 0;
  }

  /**
   * Counts the seconds of a reading that were not taken yet. They are a second apart, the last one
   * at the reading's own time.
   */
  takeSeconds(now: number, seconds: readonly (SecondSummary | null)[]): readonly TimedSecond[] {
    if (isSetBack(this.lastTick, now)) this.lastTick = 0;
    const rates = [...this.rates, this.rate].slice(-LAST_TOLD);
    const taken = seconds.flatMap((second, place) => {
      if (!second || second.sequence === this.lastSeq) return [];
      const at = Math.max(this.lastTick + 0.001, now - (seconds.length - 1 - place));
      this.lastTick = at;
      this.lastSeq = second.sequence;
      this.secBursts += second.bursts;
      const rate = rateOf(second, rates);
      this.count(second.hist, rate.winScale);
      this.lastSat = (100 * second.saturatedClocks) / CLOCKS_PER_SECOND;
      return [{ at, second, rate }];
    });
    if (taken.length > 0) {
      this.rates = rates;
      this.links = [...this.links, this.link].slice(-LAST_TOLD);
    }
    return taken;
  }

  /** The speed of the link that carried the sender's bursts. They are told as late as their second. */
  linkFor(sender: SenderRow): Rate {
    return linkOf(sender, [...this.links, this.link], this.isForced);
  }

  private count(hist: readonly number[], scale: WindowScale): void {
    const first = firstBin(scale);
    for (const [bin, count] of hist.entries()) {
      this.hist[first + bin] = (this.hist[first + bin] ?? 0) + count;
    }
    this.hasEndless ||= first === 0 && (hist[BINS - 1] ?? 0) > 0;
  }

  /** Bursts by the bins of that scale. */
  histOn(scale: WindowScale): readonly number[] {
    const hist = Array<number>(BINS).fill(0);
    for (const [place, count] of this.hist.entries()) {
      const bin = Math.min(Math.max(place - firstBin(scale), 0), BINS - 1);
      hist[bin] = (hist[bin] ?? 0) + count;
    }
    return hist;
  }

  /**
   * From the running count of a detector that tells no seconds. Null when a full link would have
   * taken the count all the way round.
   */
  bandwidthPercent(now: number, { wireBytes, bytesPerClock: bpc }: DetectorStatus): number | null {
    const { prev } = this;
    this.prev = { at: now, wire: wireBytes, bpc };
    if (!prev || now <= prev.at) return 0;
    const most = (now - prev.at) * CLOCKS_PER_SECOND * Math.max(bpc, prev.bpc);
    return most < WIRE_COUNT_WRAPS ? percent((wireBytes - prev.wire) >>> 0, most) : null;
  }

  /** The bursts since the last reading, from the unit's count, for a detector that tells no seconds. */
  takeWritten(written: number): number {
    const before = this.written ?? written;
    this.written = written;
    const bursts = written - (before <= written ? before : 0); // it starts anew with the detector
    this.secBursts += bursts;
    return bursts;
  }
}

/** A port for A and one for B. */
export type Ports = readonly [DetectorPort, DetectorPort];

/**
 * The scale that names durations of both ports: the finer of theirs. A burst in the last bin of 10 Gb/s
 * also calls for the finer one, since nobody knows in which bin of 1 Gb/s it belongs.
 */
export const commonScale = (ports: Ports): WindowScale =>
  ports.every(({ rate, hasEndless }) => rate.winScale === 8 && !hasEndless) ? 8 : 1;
