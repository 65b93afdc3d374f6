/** Streams of measured values: their figures, and their histograms with the normal curve over them. */

import type { StatFigures, StatHistogram } from "../shared/stability.ts";

const MOST_BINS = 200;
/** Further out, one far-off value would press all others into one bin. */
const SPAN_SD = 4;
/** From so many steps of the grid on, bins of a round width no longer beat against it. */
const FINE_GRID = 8;

type Items = Iterable<readonly [value: number, count: number]>;

interface StatOptions {
  /** Keeps a table of all values since the start, which histograms are then drawn from. */
  all?: boolean;
  /** What the table rounds to. */
  grain?: number;
}

export class Stat {
  n = 0;
  mean = 0;
  m2 = 0;
  min = Number.POSITIVE_INFINITY;
  max = Number.NEGATIVE_INFINITY;
  /** How often each rounded value occurred, in the order in which they first did. */
  readonly all: Map<number, number> | null;
  readonly grain: number;
  /** The last `size` values; once full, each one takes the place of the oldest. */
  readonly #ring: number[] = [];
  #oldest = 0;

  constructor(
    readonly size: number,
    { all = false, grain = 1 }: StatOptions = {},
  ) {
    this.all = all ? new Map() : null;
    this.grain = grain;
  }

  /** The last values, oldest first. */
  get win(): number[] {
    return [...this.#ring.slice(this.#oldest), ...this.#ring.slice(0, this.#oldest)];
  }

  add(x: number): void {
    if (this.#ring.length < this.size) {
      this.#ring.push(x);
    } else if (this.size > 0) {
      this.#ring[this.#oldest] = x;
      this.#oldest = (this.#oldest + 1) % this.size;
    }
    this.addWeighted(x, 1);
  }

  /** Counts the value `w` times, and leaves the window alone. */
  addWeighted(x: number, w: number): void {
    if (!(w > 0)) return;
    if (this.all) {
      const key = Math.round(x / this.grain) * this.grain;
      this.all.set(key, (this.all.get(key) ?? 0) + w);
    }
    // The values are large and their spread is small: a plain sum of squares would lose it.
    const d = x - this.mean;
    this.n += w;
    this.mean += (d * w) / this.n;
    this.m2 += d * w * (x - this.mean);
    this.min = Math.min(this.min, x);
    this.max = Math.max(this.max, x);
  }

  /** Since the start; null before the first value. */
  overall(): StatFigures | null {
    const { n, min, max, mean, m2 } = this;
    return n === 0 ? null : { n, min, max, mean, sd: Math.sqrt(Math.max(0, m2 / n)) };
  }

  /** Over the last values; null while there are none. */
  window(): StatFigures | null {
    const n = this.#ring.length;
    if (n === 0) return null;
    let [sum, min, max] = [0, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
    for (const x of this.#ring) {
      sum += x;
      min = Math.min(min, x);
      max = Math.max(max, x);
    }
    const mean = sum / n;
    let squares = 0;
    for (const x of this.#ring) squares += (x - mean) ** 2;
    return { n, min, max, mean, sd: Math.sqrt(squares / n) };
  }

  /**
   * About `bins` bins of the values less `center`, none narrower than `floor`. `quantum` is the step
   * of the grid on which the values lie, 0 when there is none.
   */
  histogram(bins = 31, center = 0, quantum = 0, overall = false, floor = 1): StatHistogram | null {
    const table = overall ? this.all : null;
    const figures = table ? this.overall() : this.window();
    if (!figures || figures.n < 2) return null;
    const items = table ?? this.win.map((value) => [value, 1] as const);
    const { n, sd } = figures;
    const mean = figures.mean - center;

    const reach = sd > 0 ? SPAN_SD * sd : Number.POSITIVE_INFINITY;
    let lo = Math.max(figures.min - center, mean - reach);
    let hi = Math.min(figures.max - center, mean + reach);
    if (!(hi > lo)) [lo, hi] = [mean - 0.5, mean + 0.5];

    let step = niceStep((hi - lo) / bins, floor);
    let first = Math.floor(lo / step) * step;
    if (quantum > 0 && step < FINE_GRID * quantum) {
      // Bins narrower than the grid, or cutting across it, would be empty by turns.
      step = quantum * Math.max(1, Math.round(step / quantum));
      const edge = modeOf(items, quantum) - center - step / 2;
      first = edge - Math.ceil((edge - lo) / step) * step;
    }

    const length = Math.min(MOST_BINS, Math.max(1, Math.ceil((hi - first) / step + 1e-9)));
    const counts = new Array<number>(length).fill(0);
    let [below, above] = [0, 0];
    for (const [value, count] of items) {
      const bin = Math.floor((value - center - first) / step);
      if (bin < 0) below += count;
      else if (bin >= length) above += count;
      else counts[bin] = (counts[bin] ?? 0) + count;
    }
    const under = (x: number) => 0.5 * (1 + erf((x - mean) / (sd * Math.SQRT2)));
    const expected = counts.map((_, bin) => {
      const from = first + bin * step;
      return sd > 0 ? n * (under(from + step) - under(from)) : 0;
    });
    return { first, step, counts, expected, below, above };
  }
}

/** The most frequent value on the grid; among equals the one that got there first. */
function modeOf(items: Items, quantum: number): number {
  const totals = new Map<number, number>();
  let [mode, most] = [0, 0];
  for (const [value, count] of items) {
    const place = Math.round(value / quantum);
    const total = (totals.get(place) ?? 0) + count;
    totals.set(place, total);
    if (total > most) [mode, most] = [place, total];
  }
  return mode * quantum;
}

/** The first of 1, 2, 5 and 10 times a power of ten that is not below `raw`. */
export function niceStep(raw: number, floor = 1): number {
  if (!(raw > 0)) return floor;
  const power = 10 ** Math.floor(Math.log10(raw));
  const factor = [1, 2, 5].find((each) => each * power >= raw) ?? 10;
  return Math.max(floor, factor * power);
}

/** The error function, to 1.5e-7 (Abramowitz and Stegun, 7.1.26). */
export function erf(x: number): number {
  const a = Math.abs(x);
  const t = 1 / (1 + 0.3275911 * a);
  const series =
    0.254829592 + t * (-0.284496736 + t * (1.421413741 + t * (-1.453152027 + t * 1.061405429)));
  const y = 1 - t * series * Math.exp(-a * a);
  return x < 0 ? -y : y;
}

const SECOND = 1_000_000_000n;

/** How far a timestamp is from the nearest full second, ns. */
export function phaseNs(ts: bigint): number {
  const after = Number(ts % SECOND);
  return after < 500_000_000 ? after : after - 1_000_000_000;
}

/** Sums over the frames of a second, each with its number and its offset from the second's first. */
export interface SecondSums {
  /** The number and the offset of the first, over the run. */
  n0: number;
  u0: number;
  c: number;
  sx: number;
  sy: number;
  sxx: number;
  sxy: number;
}

/** The slope of the line fitted to every frame of every second, ns per frame. */
export function tieSlope(seconds: readonly SecondSums[]): number {
  const [origin] = seconds;
  if (!origin) return 0;
  let [c, sx, sy, sxx, sxy] = [0, 0, 0, 0, 0];
  for (const each of seconds) {
    const dn = each.n0 - origin.n0;
    const du = each.u0 - origin.u0;
    c += each.c;
    sx += each.sx + each.c * dn;
    sy += each.sy + each.c * du;
    sxx += each.sxx + 2 * dn * each.sx + each.c * dn * dn;
    sxy += each.sxy + dn * each.sy + du * each.sx + each.c * dn * du;
  }
  const cxx = sxx - (sx * sx) / c;
  return cxx > 0 ? (sxy - (sx * sy) / c) / cxx : 0;
}
