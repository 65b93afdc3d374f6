/**
 * The age axis: 22 hours on one line, in four bands that grow coarser with age. `u` runs from 0 at
 * the right edge (now) to 4 at the left edge, and every sample is equally wide on it.
 */

import { clockText } from "../../../../core/shared/clocktext.ts";
import { fixed } from "../../locale.ts";

export const N_RES = 4;

/** Seconds: the age at which each band ends, and what one of its samples folds. */
export const BAND_HI = [120, 1320, 8520, 80520] as const;
export const BAND_STEP = [1, 10, 60, 600] as const;

export const INTERVAL_LABEL = ["1 s", "10 s", "1 min", "10 min"] as const;

/**
 * How far every drawing runs behind the clock, in seconds. A second is closed by a sample of a
 * later one, which may be three seconds late: by then its point has not yet reached the right edge,
 * and the next one is there to carry the line on. The rest covers the feed's irregular timing.
 */
export const EDGE_LAG = 3 + 0.2;

export interface Band {
  /** Ages in seconds: from `lo` up to, but not including, `hi`. */
  readonly lo: number;
  readonly hi: number;
  readonly step: number;
  /** Where the band lies on the axis. */
  readonly uLo: number;
  readonly uHi: number;
}

function initUMap(): { readonly bands: readonly Band[]; readonly stepU: number } {
  const start = (r: number) => BAND_HI[r - 1] ?? 0;
  const steps = BAND_STEP.map((step, r) => ((BAND_HI[r] ?? 0) - start(r)) / step);
  const total = steps.reduce((sum, count) => sum + count, 0);
  const before = (r: number) => steps.slice(0, r).reduce((sum, count) => sum + count, 0);
  const bands = BAND_STEP.map((step, r) => ({
    lo: start(r),
    hi: BAND_HI[r] ?? 0,
    step,
    uLo: (N_RES * before(r)) / total,
    uHi: (N_RES * before(r + 1)) / total,
  }));
  return { bands, stepU: N_RES / total };
}

const { bands: BANDS, stepU: STEP_U } = initUMap();
const OLDEST = BANDS[N_RES - 1] as Band;

/** The band of that number; the nearest one beyond either end. */
export const bandAt = (band: number): Band => BANDS[Math.max(0, band)] ?? OLDEST;

/** Where a band begins on the axis; `N_RES` gives the axis' left end. */
export const edge = (band: number): number => (band >= N_RES ? OLDEST.uHi : bandAt(band).uLo);

/** The width of one sample. */
export const stepU = (): number => STEP_U;

/** Runs on past both ends. */
export function ageToU(age: number): number {
  const { lo, hi, uLo, uHi } = BANDS.find((band) => age < band.hi) ?? OLDEST;
  return uLo + ((age - lo) / (hi - lo)) * (uHi - uLo);
}

export function uToAge(u: number): number {
  if (u <= 0) return 0;
  if (u >= OLDEST.uHi) return OLDEST.hi;
  const { lo, hi, uLo, uHi } = bandAt(bandOfU(u));
  return lo + ((u - uLo) / (uHi - uLo)) * (hi - lo);
}

/** A seam belongs to the older band. */
export function bandOfU(u: number): number {
  const found = BANDS.findIndex((band) => u < band.uHi);
  return found < 0 ? N_RES - 1 : found;
}

export function ageLabel(sec: number): string {
  const [unit, name] = sec < 3600 ? [60, "min"] : [3600, "h"];
  return `-${fixed(sec / unit, sec % unit === 0 ? 0 : 1)} ${name}`;
}

/** The local time of a place on a chart that was last rebuilt at `rebuildNow`. */
export function sampleTime(rebuildNow: number, u: number): string {
  return clockText(new Date(Math.round((rebuildNow - uToAge(u)) * 1000)));
}
