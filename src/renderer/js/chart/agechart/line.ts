/** The line that is drawn: the four rings of a series end to end on the age axis. */

import { bandAt, N_RES, stepU } from "./axis.ts";

export interface Bucket {
  /** When the interval begins, in seconds since the epoch. */
  readonly key: number;
  /** Null when nothing in the interval had a figure. */
  readonly value: number | null;
}

export interface AgePoint {
  u: number;
  /** Null for a hole. */
  v: number | null;
  /** Interpolated where the line is cut at a seam: not a measurement. */
  edge: boolean;
}

/** How far from a sample the crosshair still reads it, in u. */
export const TOL = 0.014;

function put(out: AgePoint[], at: number, u: number, v: number | null, edge: boolean): void {
  const point = out[at];
  if (!point) {
    out[at] = { u, v, edge };
    return;
  }
  point.u = u;
  // most points keep their value from one picture to the next, and storing one costs memory
  if (point.v !== v) point.v = v;
  point.edge = edge;
}

/** The point at a seam, between the bucket before and the one behind it; none beside a hole. */
function cut(
  out: AgePoint[],
  at: number,
  u: number,
  seam: number,
  { value: newer }: Bucket,
  newerAge: number,
  { value: older }: Bucket,
  olderAge: number,
): number {
  if (newer === null || older === null) return at;
  const share = (seam - newerAge) / (olderAge - newerAge);
  put(out, at, u, newer + share * (older - newer), true);
  return at + 1;
}

/**
 * Writes a band's points over `out` from the place `at` on, and gives the place after the last.
 * A bucket of a coarse band ages from the end of its interval: it enters at the seam just when
 * the last second that it folds leaves the finer band.
 */
export function bandSeries(
  ring: readonly Bucket[],
  now: number,
  band: number,
  out: AgePoint[],
  at = out.length,
): number {
  const { lo, hi, step, uLo, uHi } = bandAt(band);
  const back = band === 0 ? 0 : step;
  let place = at;
  let newer: Bucket | undefined;
  let newerAge = 0;

  for (let i = ring.length - 1; i >= 0; i--) {
    const bucket = ring[i] as Bucket;
    const age = now - bucket.key - back;
    if (age >= lo) {
      if (newer && newerAge < lo) place = cut(out, place, uLo, lo, newer, newerAge, bucket, age);
      if (age >= hi) {
        const last = band === N_RES - 1;
        return newer && !last ? cut(out, place, uHi, hi, newer, newerAge, bucket, age) : place;
      }
      put(out, place++, uLo + ((age - lo) / step) * stepU(), bucket.value, false);
    }
    newer = bucket;
    newerAge = age;
  }
  return place;
}

/** The sample that the crosshair snaps to; the newer one of two equally near. */
export function nearest(series: readonly AgePoint[], u: number): AgePoint | null {
  let found: AgePoint | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const point of series) {
    const distance = Math.abs(point.u - u);
    if (point.edge || distance >= least) continue;
    found = point;
    least = distance;
  }
  return least <= 2 * TOL ? found : null;
}

export function valueAt(series: readonly AgePoint[], u: number, tol = TOL): number | null {
  const point = nearest(series, u);
  return point && Math.abs(point.u - u) <= tol ? point.v : null;
}
