/** What one port's detector has found, as far as the readings told. */

import { CLOCKS_PER_SECOND, WINDOW_CLOCKS } from "../../../../core/shared/detectorclock.ts";
import type { DetectorStatus, SecondSummary } from "../../../../core/shared/microburst.ts";
import type { PortIndex } from "../../../../core/shared/ports.ts";
import { isSetBack } from "../../clocksetback.ts";
import { LAST_TOLD, WIRE_COUNT_WRAPS } from "../../traffic.ts";
import { type Rate, rateOf, TEN_GIG } from "./burstspeed.ts";
import { BINS, type WindowScale } from "./detector.ts";

/** A second that the detector finished, and when it is drawn: seconds since the epoch. */
export interface TimedSecond {
  readonly at: number;
  readonly second: SecondSummary;
  readonly rate: Rate;
}

/** In percent of the link: the bandwidth, and the peak over each window. */
export type Load = [bandwidth: number, ...peaks: number[]];

/** Each bin ends at twice the duration of the one before: eight times longer are three further. */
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
  /** Switched off here, and not watched since. */
  isOff = false;
  /** Whether the port tells the gaps between its frames; null until its first second. */
  ifgSeen: boolean | null = null;
  rate = TEN_GIG;

  /**
   * The bursts since the port was last cleared, by duration: by the bins of 10 Gb/s, and behind them
   * by the three that only 1 Gb/s tells apart.
   */
  hist: number[] = [];
  /** Whether some of them are in the last bin of 10 Gb/s, which has no end. */
  hasEndless = false;
  secBursts = 0;
  /** The share of the last second at 100 % of the link, in percent; null until one is told. */
  lastSat: number | null = null;

  /** As told with the last seconds, each of which may have run at the one before. */
  private rates: readonly Rate[] = [];
  /** The seconds of the last reading that told any. */
  private taken: readonly TimedSecond[] = [];
  private written: number | null = null;
  private lastSeq = -1;
  private lastTick = 0;
  private prev: { readonly at: number; readonly wire: number; readonly bpc: number } | null = null;

  constructor(readonly index: PortIndex) {
    this.letter = index === 0 ? "A" : "B";
    this.clear();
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
      this.taken = taken;
      this.rates = rates;
    }
    return taken;
  }

  /** The rate of a second that the last reading told. */
  rateIn(sequence: number): Rate {
    return this.taken.find(({ second }) => second.sequence === sequence)?.rate ?? this.rate;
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
 * The scale that names durations of both ports: the finer of theirs. A burst that has no end by the bins
 * of 10 Gb/s has no place among the longer ones.
 */
export const commonScale = (ports: Ports): WindowScale =>
  ports.every(({ rate, hasEndless }) => rate.winScale === 8 && !hasEndless) ? 8 : 1;
