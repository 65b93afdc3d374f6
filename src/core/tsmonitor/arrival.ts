/** The frames of one interface against a constant rate, second by second. */

import type { ArrivalView, StatFigures } from "../shared/stability.ts";
import { type SecondSums, Stat, tieSlope } from "./stats.ts";

const SECOND_NS = 1e9;
/** An hour of seconds. */
const KEPT = 3600;
/** Before so many deltas their mean is too rough to count the frames by. */
const SETTLED = 1000;

interface OpenSecond {
  readonly sec: number;
  /** Added up frame by frame: all at the end would hold up the process. */
  readonly sums: SecondSums;
  /** Of each frame its number and its offset, both from the second's first. */
  readonly x: number[];
  readonly y: number[];
}

interface ClosedSecond {
  readonly sec: number;
  /** Whole and never copied: the fit reads an hour of them every second. */
  readonly sums: SecondSums;
  readonly lo: number;
  readonly hi: number;
  /** The sum of the squared residuals. */
  readonly ss: number;
  /** The residuals in whole ns at the finest, each followed by how many frames had it. */
  readonly vals: Int32Array;
}

export class Arrival {
  #base: bigint | null = null;
  /** Frames since the first, those that were lost included. */
  #n = 0;
  /** ns; the fit over the seconds corrects it. */
  #period = 0;
  #open: OpenSecond | null = null;
  readonly #closed: ClosedSecond[] = [];
  /** The residuals of all closed seconds: adding them up for every view would take too long. */
  readonly #all = new Map<number, number>();

  /** The next frame, `step` places after the one before it. */
  push(ts: bigint, step: number, { n, mean }: Stat): void {
    if (this.#base === null) {
      if (n < SETTLED) return;
      this.#base = ts;
      this.#period = mean;
    }
    this.#n += step;
    const t = Number(ts - this.#base);
    const u = t - this.#period * this.#n;
    const sec = Math.floor(t / SECOND_NS);
    if (this.#open && this.#open.sec !== sec) this.#close(this.#open);
    this.#open ??= {
      sec,
      sums: { n0: this.#n, u0: u, c: 0, sx: 0, sy: 0, sxx: 0, sxy: 0 },
      x: [],
      y: [],
    };
    const { sums, x, y } = this.#open;
    const [dn, du] = [this.#n - sums.n0, u - sums.u0];
    sums.c++;
    sums.sx += dn;
    sums.sy += du;
    sums.sxx += dn * dn;
    sums.sxy += dn * du;
    x.push(dn);
    y.push(du);
  }

  /** Each second has a line through its own middle, so that a slow drift does not add up. */
  #close(open: OpenSecond): void {
    this.#open = null;
    const { sec, sums } = open;
    if (sums.c < 2) return;
    const slope = tieSlope([...this.#sums(), sums]);
    const [mx, my] = [sums.sx / sums.c, sums.sy / sums.c];
    const residuals = open.x.map((x, i) => (open.y[i] ?? 0) - my - slope * (x - mx));
    let [lo, hi, ss] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, 0];
    for (const residual of residuals) {
      lo = Math.min(lo, residual);
      hi = Math.max(hi, residual);
      ss += residual * residual;
    }
    const grain = grainOf(hi - lo);
    const counts = new Map<number, number>();
    for (const residual of residuals) {
      const rounded = Math.round(residual / grain) * grain;
      counts.set(rounded, (counts.get(rounded) ?? 0) + 1);
    }
    const vals = Int32Array.from([...counts].flat());
    this.#closed.push({ sec, sums, lo, hi, ss, vals });
    this.#count(vals, 1);
    const gone = this.#closed.length > KEPT ? this.#closed.shift() : undefined;
    if (gone) this.#count(gone.vals, -1);
  }

  #sums(): SecondSums[] {
    return this.#closed.map(({ sums }) => sums);
  }

  #count(vals: Int32Array, sign: 1 | -1): void {
    for (let i = 0; i < vals.length; i += 2) {
      const value = vals[i] ?? 0;
      const count = (this.#all.get(value) ?? 0) + sign * (vals[i + 1] ?? 0);
      if (count > 0) this.#all.set(value, count);
      else this.#all.delete(value);
    }
  }

  /** Over the latest `span` seconds; null before the first second has closed. */
  view(span: number, bins: number, quantum: number): ArrivalView | null {
    const [oldest, last] = [this.#closed[0], this.#closed.at(-1)];
    if (!oldest || !last) return null;
    const shown = this.#closed.filter(({ sec }) => sec > last.sec - span);
    const from = shown[0]?.sec ?? last.sec;
    const { n: frames, min, max, sd } = spreadOf(shown);
    const all = new Stat(0, { all: true });
    for (const [value, count] of this.#all) all.addWeighted(value, count);
    return {
      seconds: last.sec - from + 1,
      period: this.#period + tieSlope(this.#sums()),
      frames,
      min,
      max,
      peakToPeak: max - min,
      sd,
      band: shown.map(({ sec, lo, hi }) => ({ t: sec - from, lo, hi })),
      hist: all.histogram(bins, 0, quantum, true),
      overall: { ...spreadOf(this.#closed), seconds: last.sec - oldest.sec + 1 },
    };
  }
}

/** Each second's residuals are spread around 0. */
function spreadOf(seconds: readonly ClosedSecond[]): StatFigures {
  let [n, min, max, squares] = [0, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, 0];
  for (const { sums, lo, hi, ss } of seconds) {
    n += sums.c;
    min = Math.min(min, lo);
    max = Math.max(max, hi);
    squares += ss;
  }
  return { n, min, max, mean: 0, sd: Math.sqrt(squares / n) };
}

/**
 * What residuals that spread so far are rounded to, in ns. Traffic at random times has as many of them
 * as frames: an hour of those would take seconds to look through.
 */
const grainOf = (spread: number): number =>
  10 ** Math.max(0, Math.floor(Math.log10(spread / 1000)));
