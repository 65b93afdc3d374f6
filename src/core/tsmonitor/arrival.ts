/**
 * The frames of one interface against a constant rate, second by second. Where the timestamps take a
 * step, the line through the frames begins anew: what the seconds before it were like stays true.
 */

import type { ArrivalView, StatFigures } from "../shared/stability.ts";
import { type SecondSums, Stat, tieSlope } from "./stats.ts";

const SECOND_NS = 1e9;
/** An hour of seconds: what the band shows, and what the line is fitted to. */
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

/** How far frames were from their places. */
interface Residuals {
  readonly n: number;
  readonly lo: number;
  readonly hi: number;
  /** The sum of their squares. */
  readonly ss: number;
}

interface ClosedSecond extends Residuals {
  readonly sec: number;
}

const NONE: Residuals = {
  n: 0,
  lo: Number.POSITIVE_INFINITY,
  hi: Number.NEGATIVE_INFINITY,
  ss: 0,
};

export class Arrival {
  /** Where the line begins, and how many seconds of the run are before it. */
  #base: bigint | null = null;
  #before = 0;
  /** Frames since the first, those that were lost included. */
  #n = 0;
  /** ns; the fit over the seconds corrects it. */
  #period = 0;
  #open: OpenSecond | null = null;
  /** What the line is fitted to, never copied: the fit reads all of it every second. */
  #line: SecondSums[] = [];
  readonly #closed: ClosedSecond[] = [];
  /** Of the whole run: adding them up for every view would take too long. */
  #all = NONE;
  readonly #table = new Stat(0, { all: true });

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
    const sec = this.#before + Math.floor(t / SECOND_NS);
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
  #close({ sec, sums, x, y }: OpenSecond): void {
    this.#open = null;
    if (sums.c < 2) return;
    this.#line.push(sums);
    if (this.#line.length > KEPT) this.#line.shift();
    const slope = tieSlope(this.#line);
    const [mx, my] = [sums.sx / sums.c, sums.sy / sums.c];
    const residuals = x.map((each, i) => (y[i] ?? 0) - my - slope * (each - mx));
    let { lo, hi, ss } = NONE;
    for (const residual of residuals) {
      lo = Math.min(lo, residual);
      hi = Math.max(hi, residual);
      ss += residual * residual;
    }
    const second = { sec, n: sums.c, lo, hi, ss };
    this.#closed.push(second);
    if (this.#closed.length > KEPT) this.#closed.shift();
    this.#all = joined(this.#all, second);
    const grain = grainOf(hi - lo);
    for (const residual of residuals) {
      this.#table.addWeighted(Math.round(residual / grain) * grain, 1);
    }
  }

  /** The timestamps take a step: another source of them can have another frequency, too. */
  interrupt(): void {
    this.#period += tieSlope(this.#line);
    this.#line = [];
    this.#open = null;
    this.#base = null;
    this.#n = 0;
    this.#before = (this.#closed.at(-1)?.sec ?? -1) + 1;
  }

  /** Over the latest `span` seconds; null before the first second has closed. */
  view(span: number, bins: number, quantum: number): ArrivalView | null {
    const last = this.#closed.at(-1);
    if (!last) return null;
    const shown = this.#closed.filter(({ sec }) => sec > last.sec - span);
    const from = shown[0]?.sec ?? last.sec;
    const { n: frames, min, max, sd } = figuresOf(shown.reduce(joined, NONE));
    return {
      seconds: last.sec - from + 1,
      period: this.#period + tieSlope(this.#line),
      frames,
      min,
      max,
      peakToPeak: max - min,
      sd,
      band: shown.map(({ sec, lo, hi }) => ({ t: sec - from, lo, hi })),
      hist: this.#table.histogram(bins, 0, quantum, true),
      overall: { ...figuresOf(this.#all), seconds: last.sec + 1 },
    };
  }
}

const joined = (a: Residuals, b: Residuals): Residuals => ({
  n: a.n + b.n,
  lo: Math.min(a.lo, b.lo),
  hi: Math.max(a.hi, b.hi),
  ss: a.ss + b.ss,
});

/** Each second's residuals are spread around 0. */
const figuresOf = ({ n, lo, hi, ss }: Residuals): StatFigures => ({
  n,
  min: lo,
  max: hi,
  mean: 0,
  sd: Math.sqrt(ss / n),
});

/**
 * What residuals that spread so far are rounded to, in ns. Traffic at random times has as many of them
 * as frames: the table of those would take seconds to look through.
 */
const grainOf = (spread: number): number =>
  10 ** Math.max(0, Math.floor(Math.log10(spread / 1000)));
