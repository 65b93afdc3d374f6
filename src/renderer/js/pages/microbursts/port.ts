/** What one port's detector has found, as far as the readings told. */

import { CLOCKS_PER_SECOND, WINDOW_CLOCKS } from "../../../../core/shared/detectorclock.ts";
import type { DetectorStatus, SecondSummary } from "../../../../core/shared/microburst.ts";
import type { PortIndex } from "../../../../core/shared/ports.ts";
import { isSetBack } from "../../clocksetback.ts";
import { LAST_TOLD, WIRE_COUNT_WRAPS } from "../../traffic.ts";
import { BINS, type WindowScale } from "./detector.ts";

/** A second that the detector finished, and when it is drawn: seconds since the epoch. */
export interface TimedSecond {
  readonly at: number;
  readonly second: SecondSummary;
}

/** In percent of the link: the bandwidth, and the peak over each window. */
export type Load = [bandwidth: number, ...peaks: number[]];

/** Each bin ends at twice the duration of the one before: eight times longer are three further. */
const BINS_TO_1G = 3;

const percent = (part: number, whole: number) => Math.min(100, (100 * part) / whole);

export class DetectorPort {
  readonly letter: "A" | "B";
  /** What the switch was last asked for, until a reading reports the detector in that state. */
  wanted: boolean | null = null;
  watching = false;
  /** Whether the port tells the gaps between its frames; null until its first second. */
  ifgSeen: boolean | null = null;
  winScale: WindowScale = 1;
  /** Bytes a detector clock, at the rate that the detector measures against. */
  bpc = 8;
  /** The same as told with the last seconds, which may have run at the rate before. */
  rates: readonly number[] = [];

  /** Bursts by duration, and all of them, since the port was last cleared. */
  hist: number[] = [];
  secBursts = 0;
  /** The share of the last second at 100 % of the link, in percent; null until one is told. */
  lastSat: number | null = null;

  private written: number | null = null;
  private lastSeq = -1;
  private lastTick = 0;
  private prev: { readonly at: number; readonly wire: number; readonly bpc: number } | null = null;

  constructor(readonly index: PortIndex) {
    this.letter = index === 0 ? "A" : "B";
    this.clear();
  }

  clear(): void {
    this.hist = Array<number>(BINS).fill(0);
    this.secBursts = 0;
  }

  /**
   * Counts the seconds of a reading that were not taken yet. They are a second apart, the last one
   * at the reading's own time.
   */
  takeSeconds(now: number, seconds: readonly (SecondSummary | null)[]): TimedSecond[] {
    if (isSetBack(this.lastTick, now)) this.lastTick = 0;
    const taken = seconds.flatMap((second, place) => {
      if (!second || second.sequence === this.lastSeq) return [];
      const at = Math.max(this.lastTick + 0.001, now - (seconds.length - 1 - place));
      this.lastTick = at;
      this.lastSeq = second.sequence;
      this.secBursts += second.bursts;
      for (const [bin, count] of second.hist.entries()) {
        this.hist[bin] = (this.hist[bin] ?? 0) + count;
      }
      this.lastSat = (100 * second.saturatedClocks) / CLOCKS_PER_SECOND;
      return [{ at, second }];
    });
    if (taken.length > 0) this.rates = [...this.rates, this.bpc].slice(-LAST_TOLD);
    return taken;
  }

  /** Bursts by the bins of that scale: the port's own, or the finer one. */
  histOn(scale: WindowScale): readonly number[] {
    if (scale === this.winScale) return this.hist;
    const hist = Array<number>(BINS).fill(0);
    for (const [own, count] of this.hist.entries()) {
      const bin = Math.min(own + BINS_TO_1G, BINS - 1);
      hist[bin] = (hist[bin] ?? 0) + count;
    }
    return hist;
  }

  loadOf({ wireBytes, winPeakBytes = [] }: SecondSummary): Load {
    const bpc = Math.max(this.bpc, ...this.rates);
    const peaks = WINDOW_CLOCKS.map((clocks, k) =>
      percent(winPeakBytes[k] ?? 0, clocks * this.winScale * bpc),
    );
    return [percent(wireBytes, CLOCKS_PER_SECOND * bpc), ...peaks];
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

/** The finer of the ports' scales, for what names durations of both. */
export const commonScale = (ports: Ports): WindowScale =>
  ports.every(({ winScale }) => winScale === 8) ? 8 : 1;
