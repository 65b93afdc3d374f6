/** The sweeps that a unit can be asked for: how each one is, what it compares and how long it lasts. */

import type { EyeScanSettings } from "../../../../core/shared/unitrecords.ts";
import { sampleBits } from "./amounts.ts";
import { COUNTER_END, type Eye } from "./records.ts";

/** Grids by their size, and the centre row and the centre column alone. */
export type Shape = "65x241" | "65x49" | "33" | "L" | "C";

interface ShapeRow {
  readonly cols: number;
  readonly rows: number;
  readonly request: EyeScanSettings;
}

export const SHAPES: Readonly<Record<Shape, ShapeRow>> = {
  "65x241": { cols: 65, rows: 241, request: { fine: true, verticalStep: 1 } },
  "65x49": { cols: 65, rows: 49, request: { fine: true, verticalStep: 5 } },
  "33": { cols: 33, rows: 25, request: {} },
  L: { cols: 65, rows: 1, request: { line: true } },
  C: { cols: 1, rows: 49, request: { column: true } },
};

/** One look at an eye. */
export interface Sweep {
  readonly shape: Shape;
  /** The prescale: each step doubles the time a point is looked at. */
  readonly ps: number;
  readonly oneGig: boolean;
}

export const isGrid = ({ shape }: Sweep): boolean => shape !== "L" && shape !== "C";

export const answers = (eye: Eye, { shape, ps }: Sweep): boolean =>
  eye.cols === SHAPES[shape].cols && eye.rows === SHAPES[shape].rows && eye.ps === ps;

/** Bits per second on the wire, and those that a whole scan gets compared. */
const LINE_RATE = { slow: 1.25e9, fast: 10.3125e9 };
const COMPARED_RATE = { slow: 1.34e9, fast: 14.6e9 };

export const comparedRate = (oneGig: boolean): number => COMPARED_RATE[oneGig ? "slow" : "fast"];

/** Arming a sweep, its frame and its way here, in seconds of a scan. */
export const SWEEP_OVERHEAD = 0.4;
const FIXED_SECONDS = 0.6;
const POINT_SECONDS = 35e-6;

/** What sweeps compare between two ports of a unit that are linked to each other, in 1e9 bits. */
const MEASURED: Readonly<Record<string, number>> = {
  "65x241:0:0": 22.0,
  "65x241:0:1": 38.9,
  "65x49:0:1": 7.9,
  "L:0:0": 0.231,
  "L:1:0": 0.424,
  "L:2:0": 0.791,
  "L:3:0": 1.49,
  "L:4:0": 2.83,
  "L:5:0": 5.38,
  "L:6:0": 10.35,
  "L:7:0": 19.82,
  "L:8:0": 38.14,
  "L:9:0": 74.23,
  "L:10:0": 141.9,
  "L:0:1": 0.164,
  "L:1:1": 0.323,
  "L:2:1": 0.643,
  "L:3:1": 1.29,
  "L:4:1": 2.56,
  "L:5:1": 5.13,
  "L:6:1": 10.3,
  "L:7:1": 20.6,
  "C:0:0": 0.131,
  "C:2:0": 0.447,
  "C:4:0": 1.579,
  "C:6:0": 5.66,
  "C:8:0": 21.37,
  "C:0:1": 0.128,
  "C:2:1": 0.514,
  "C:4:1": 2.06,
  "C:6:1": 8.22,
};

const keyOf = ({ shape, ps, oneGig }: Sweep) => `${shape}:${ps}:${oneGig ? 1 : 0}`;

/** What a port's own sweeps compared: the next one alike compares about as much. */
export class Volumes {
  readonly #measured = new Map<string, number>();

  learn(sweep: Sweep, bits: number): void {
    this.#measured.set(keyOf(sweep), bits);
  }

  measured(sweep: Sweep): number | undefined {
    return this.#measured.get(keyOf(sweep));
  }

  /** 0 when nothing is known. */
  expected(sweep: Sweep): number {
    return this.measured(sweep) || (MEASURED[keyOf(sweep)] ?? 0) * 1e9;
  }

  /** The same for a step of a deep scan: one that nothing is known of takes twice the step below. */
  price(sweep: Sweep): number {
    return this.expected(sweep) || 2 * this.expected({ ...sweep, ps: sweep.ps - 1 });
  }
}

const pointsOf = ({ shape }: Sweep) => SHAPES[shape].cols * SHAPES[shape].rows;
const lineRate = ({ oneGig }: Sweep) => LINE_RATE[oneGig ? "slow" : "fast"];
const fullBits = (sweep: Sweep) => COUNTER_END * sampleBits(sweep);

/** When every point runs to its end. */
export const longestSeconds = (sweep: Sweep): number =>
  (pointsOf(sweep) * fullBits(sweep)) / lineRate(sweep) + FIXED_SECONDS;

/** Points full of errors stop their counters early: the last eye tells how many those are. */
export function likelySeconds(sweep: Sweep, volumes: Volumes, last: Eye | null): number {
  const points = pointsOf(sweep);
  const known = volumes.measured(sweep);
  const share = last && isGrid(sweep) ? meanShare(last, sweep.ps) : 1;
  const bits = known ?? points * fullBits(sweep) * share;
  return bits / lineRate(sweep) + points * POINT_SECONDS + FIXED_SECONDS;
}

function meanShare({ pts, ps }: Eye, wanted: number): number {
  const scale = 2 ** (wanted - ps);
  const shares = pts.map((point) =>
    Math.min(1, COUNTER_END / Math.max(1, (point?.err ?? 0) * scale)),
  );
  return shares.reduce((sum, share) => sum + share, 0) / shares.length;
}
