/**
 * Two kinds of jitter told apart by how an eye closes as the error rate asked of it falls. Over Q, the
 * distance in sigmas that an error rate stands for, the opening is a straight line: what is missing
 * at Q = 0 is deterministic, the slope is random.
 */

import { bitPs, errorRate } from "./amounts.ts";
import type { BathtubPlot, DeepPoint, JitterFit, QualityMarks } from "./records.ts";

/** Abramowitz and Stegun 7.1.26. */
function erfc(x: number): number {
  const u = 1 / (1 + 0.3275911 * x);
  const series = [1.061405429, -1.453152027, 1.421413741, -0.284496736, 0.254829592];
  return series.reduce((sum, factor) => (sum + factor) * u, 0) * Math.exp(-x * x);
}

/** The error rate of an edge that lies `q` sigmas away. */
export const berOfQ = (q: number): number => 0.5 * erfc(q / Math.SQRT2);

export function qOfBer(ber: number): number {
  let [lo, hi] = [2, 10];
  for (let i = 0; i < 60; i++) {
    const mid = (lo + hi) / 2;
    if (berOfQ(mid) > ber) lo = mid;
    else hi = mid;
  }
  return (lo + hi) / 2;
}

/** What Ethernet asks of a link: one error in 1e12 bits. */
export const Q12 = qOfBer(1e-12);

interface Weighted {
  readonly q: number;
  readonly y: number;
  /** One over the variance of `y`. */
  readonly w: number;
}

export interface Line {
  readonly A: number;
  readonly B: number;
  /** The standard error of the slope. */
  readonly sB: number;
  readonly r2: number;
}

/** The line y = A + B q through points of at least two different Q. */
export function wfit(points: readonly Weighted[]): Line {
  const sum = (of: (point: Weighted) => number) =>
    points.reduce((total, point) => total + point.w * of(point), 0);
  const weight = sum(() => 1);
  const [q0, y0] = [sum(({ q }) => q) / weight, sum(({ y }) => y) / weight];
  const spread = sum(({ q }) => (q - q0) ** 2);
  const B = sum(({ q, y }) => (q - q0) * (y - y0)) / spread;
  const A = y0 - B * q0;
  const scatter = sum(({ y }) => (y - y0) ** 2);
  const rest = sum(({ q, y }) => (y - A - B * q) ** 2);
  return { A, B, sB: Math.sqrt(1 / spread), r2: scatter > 0 ? 1 - rest / scatter : 1 };
}

const weightOf = (sigma: number | undefined) => 1 / Math.max(1e-6, (sigma || 0.02) ** 2);

const qOf = ({ floor }: DeepPoint) => qOfBer(floor);

const spanOf = (all: readonly number[]) => Math.max(...all) - Math.min(...all);

/** A fit needs three clean points, and they must reach different error rates. */
const isEnough = (points: readonly DeepPoint[]) =>
  points.length >= 3 && spanOf(points.map(qOf)) > 0;

export interface Flanks {
  readonly left: Line;
  readonly right: Line;
  /** Noise of either edge, as a share of the axis: an opening that grows with Q has none. */
  readonly sigmas: readonly [number, number];
}

function flanksOf(points: readonly DeepPoint[]): Flanks {
  const left = wfit(points.map((at) => ({ q: qOf(at), y: at.left ?? 0, w: weightOf(at.sl) })));
  const right = wfit(points.map((at) => ({ q: qOf(at), y: at.right ?? 0, w: weightOf(at.sr) })));
  return { left, right, sigmas: [Math.max(0, left.B), Math.max(0, -right.B)] };
}

/** Opening over Q as a + b q. */
function openingOf(points: readonly DeepPoint[], flanks: Flanks | null) {
  if (flanks) {
    const [l, r] = flanks.sigmas;
    return { a: flanks.right.A - flanks.left.A, b: -(l + r) };
  }
  const { B } = wfit(points.map((at) => ({ q: qOf(at), y: at.open, w: 1 })));
  const b = Math.min(0, B);
  const mean = (of: (point: DeepPoint) => number) =>
    points.reduce((total, point) => total + of(point), 0) / points.length;
  return { a: mean(({ open }) => open) - b * mean(qOf), b };
}

/** Both kinds of jitter in picoseconds, the random one rms. */
export const jitterOf = ({ a, b }: Pick<BathtubPlot, "a" | "b">, oneGig: boolean) => ({
  dj: Math.max(0, 1 - a) * bitPs(oneGig),
  rj: (Math.max(0, -b) / 2) * bitPs(oneGig),
});

/** The least that a sweep resolves, in picoseconds: its phase step, and that over the Q it spans. */
export function resolutionOf({ P }: Pick<BathtubPlot, "P">, oneGig: boolean) {
  const stepPs = bitPs(oneGig) / 64;
  const qSpan = spanOf(P.map(({ q }) => q));
  return { stepPs, qSpan, rjFloor: stepPs / qSpan };
}

/** One decimal, halves upward. */
const tenth = (value: number) => Math.round(value * 10) / 10;

function amplitudeOf(points: readonly DeepPoint[]) {
  if (!isEnough(points)) return null;
  const { left, right, sigmas } = flanksOf(points);
  const [top, bottom] = sigmas;
  const margin = Math.max(0, right.A - left.A - Q12 * (top + bottom));
  return { sigT: tenth(top * 100), sigB: tenth(bottom * 100), vMargin: Math.round(margin * 100) };
}

export interface Jitter {
  readonly fit: JitterFit;
  readonly marks: QualityMarks;
  readonly plot: BathtubPlot;
  /** The fits of both edges in time; null when only whole openings were measured. */
  readonly flanks: Flanks | null;
}

/**
 * The jitter behind the looks of a deep scan, or null when too few of them found the eye open.
 * `columns` are those of the port's last grid.
 */
export function fitJitter(
  points: readonly DeepPoint[],
  oneGig: boolean,
  columns: number,
): Jitter | null {
  const open = points.filter((point) => point.open > 0);
  const inTime = open.filter(({ ax }) => ax === "h");
  const [first, deepest] = [inTime[0], inTime.at(-1)];
  if (!first || !deepest || !isEnough(inTime)) return null;

  const hasFlanks = first.left !== undefined && first.right !== undefined;
  const flanks = hasFlanks ? flanksOf(inTime) : null;
  const { a, b } = openingOf(inTime, flanks);
  const open12 = Math.max(0, a + b * Q12);
  const plot = { P: inTime.map((point) => ({ q: qOf(point), o: point.open })), a, b, Q12, open12 };
  const { dj, rj } = jitterOf(plot, oneGig);
  const { stepPs, rjFloor } = resolutionOf(plot, oneGig);
  return {
    fit: {
      rj: tenth(rj),
      dj: Math.round(dj),
      tj: Math.round(Math.min(bitPs(oneGig), dj + 2 * Q12 * rj)),
      pe: Math.round(open12 * 100),
      stepPs: tenth(stepPs),
      rjFloor: tenth(rjFloor),
      rjBound: rj < rjFloor,
      djBound: dj < stepPs,
      floor: deepest.floor,
      ...amplitudeOf(open.filter(({ ax }) => ax === "v")),
    },
    marks: {
      pe: open12 * 100,
      band: 100 / (columns - 1),
      floorTxt: errorRate(deepest.floor),
    },
    plot,
    flanks,
  };
}
