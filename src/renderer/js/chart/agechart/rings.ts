/**
 * The history of one series: every sample is folded into four rings at once, one for each
 * resolution of the age axis, so that a short peak keeps its height however old it grows.
 */

import { isSetBack } from "../../clocksetback.ts";
import { bandAt, EDGE_LAG, N_RES } from "./axis.ts";
import { type AgePoint, type Bucket, bandSeries } from "./line.ts";

export type Fold = "max" | "mean" | "min";

interface Ring {
  /** Closed, oldest first, keys strictly rising. */
  readonly buckets: Bucket[];
  /** The key of the bucket being filled; -1 when there is none. */
  slot: number;
  /** Its figure so far (a sum for 'mean'), or null without one. */
  acc: number | null;
  /** 0 without a figure; for 'mean' how many were summed, else 1. */
  n: number;
}

/** Readings that stay away for longer are no hiccup: the computer slept, or the unit was away. */
const PAUSE_S = 30;

/** The line neither joins what lies on both sides nor ends far from it. */
function hole({ buckets }: Ring, first: number, last: number): void {
  buckets.push({ key: first, value: null });
  if (last > first) buckets.push({ key: last, value: null });
}

export class SampleRings {
  readonly rings: readonly Ring[] = Array.from({ length: N_RES }, () => ({
    buckets: [],
    slot: -1,
    acc: null,
    n: 0,
  }));
  private readonly line: AgePoint[] = [];

  constructor(readonly fold: Fold = "max") {}

  /** `now` in seconds since the epoch; a sample without a value is a hole, never a zero. */
  add(now: number, value: number | null | undefined): void {
    const open = this.rings[0]?.slot ?? -1;
    if (isSetBack(open, now)) this.clear();
    const figure = value ?? null;
    for (const [band, ring] of this.rings.entries()) {
      const { step, hi } = bandAt(band);
      // a late sample counts in the bucket being filled
      const key = Math.max(Math.floor(now / step) * step, ring.slot);
      if (key === ring.slot) {
        if (figure !== null) this.take(ring, figure);
        continue;
      }
      if (ring.slot >= 0) {
        ring.buckets.push({ key: ring.slot, value: this.folded(ring) });
        if (key > ring.slot + step + PAUSE_S) hole(ring, ring.slot + step, key - step);
        // two steps more than is drawn: the line's far end leads to a bucket beyond it
        const oldest = now - (hi + EDGE_LAG + 2 * step);
        while (ring.buckets[0] && ring.buckets[0].key < oldest) ring.buckets.shift();
      }
      ring.slot = key;
      ring.acc = figure;
      ring.n = figure === null ? 0 : 1;
    }
  }

  private take(ring: Ring, figure: number): void {
    if (ring.acc === null) {
      ring.acc = figure;
      ring.n = 1;
    } else if (this.fold === "mean") {
      ring.acc += figure;
      ring.n++;
    } else {
      ring.acc = this.fold === "min" ? Math.min(ring.acc, figure) : Math.max(ring.acc, figure);
    }
  }

  private folded({ acc, n }: Ring): number | null {
    return acc !== null && this.fold === "mean" ? acc / n : acc;
  }

  clear(): void {
    for (const ring of this.rings) {
      ring.buckets.length = 0;
      ring.slot = -1;
      ring.acc = null;
      ring.n = 0;
    }
  }

  /**
   * The line at an instant, from the newest point to the oldest. The next call fills the same list
   * and the same points again: charts ask fifteen times a second.
   */
  series(now: number): readonly AgePoint[] {
    let length = 0;
    for (const [band, ring] of this.rings.entries()) {
      length = bandSeries(ring.buckets, now, band, this.line, length);
    }
    this.line.length = length;
    return this.line;
  }
}
