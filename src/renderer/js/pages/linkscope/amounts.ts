/** How much a sweep compares, in bits, and how long one of them lasts. */

import { fixed, withDecimalMark } from "../../locale.ts";
import type { Eye } from "./records.ts";

/** Picoseconds of one bit, which is the unit interval. */
export const bitPs = (oneGig: boolean): number => (oneGig ? 800 : 96.97);

/** Bits behind one counted sample. */
export const sampleBits = ({ ps, oneGig }: Pick<Eye, "ps" | "oneGig">): number =>
  2 ** (1 + ps) * (oneGig ? 20 : 40);

/** Bits compared by the points that are there. */
export function bandBits(eye: Pick<Eye, "ps" | "oneGig" | "pts">): number {
  let samples = 0;
  for (const point of eye.pts) samples += point?.smp ?? 0;
  return samples * sampleBits(eye);
}

/** From each size on: its name and decimals. */
const SIZES = [
  [1e12, "TB", 2],
  [1e9, "GB", 2],
  [1e6, "MB", 1],
  [1e3, "kB", 0],
] as const;

export function fmtBytes(bytes: number): string {
  const size = SIZES.find(([least]) => bytes >= least);
  if (!size) return `${Math.round(bytes)} B`;
  const [unit, name, decimals] = size;
  return `${fixed(bytes / unit, decimals)} ${name}`;
}

/** Of a share, as a whole number. */
export const percent = (share: number) => Math.round(share * 100);

export const errorRate = (ber: number): string => withDecimalMark(ber.toExponential(1));
