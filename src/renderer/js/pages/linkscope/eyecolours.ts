/**
 * One scale of colours for error rates: black where a point saw no error, then a colour for each
 * decade up to the half of all bits that chance gets wrong.
 */

import { sampleBits } from "./amounts.ts";
import { COUNTER_END, type Eye, type EyePoint } from "./records.ts";

const HALF = Math.log10(0.5);

const clamp = (value: number) => Math.min(1, Math.max(0, value));

/** A point's place on the scale, from 0 to 1; `floorLog` is the lowest error rate's logarithm. */
export function cellT(err: number, bits: number, floorLog: number): number {
  if (err >= COUNTER_END) return 1;
  const rate = Math.min(0.5, Math.max(1, err) / bits); // no error seen is less than one
  return clamp((Math.log10(rate) - floorLog) / (HALF - floorLog));
}

/** Red, green and blue of the Turbo colour map, as polynomials from the constant term up. */
const TURBO = [
  [34.61, 1172.33, -10793.56, 33300.12, -38394.49, 14825.05],
  [23.31, 557.33, 1225.33, -3574.96, 1073.77, 707.56],
  [27.2, 3211.1, -15327.97, 27814.0, -22569.18, 6838.66],
] as const;

export type Colour = [red: number, green: number, blue: number];

/** The colour of a place on the scale. */
export function tRGB(t: number): Colour {
  const u = clamp(t);
  const v = 1 - (1 - u) ** 1.7;
  const s = Math.min(1, u / 0.16);
  const light = s * s * (3 - 2 * s); // the bottom fades to black
  const [red, green, blue] = TURBO.map((factors) => {
    const value = factors.reduceRight((sum, factor) => sum * v + factor, 0);
    return Math.round(Math.min(255, Math.max(0, value * light)));
  });
  return [red ?? 0, green ?? 0, blue ?? 0];
}

/** The colour of a single point, whose own look sets the scale's lower end. */
export const cellRGB = (err: number, bits: number): Colour =>
  tRGB(cellT(err, bits, -Math.log10(bits)));

/** An eye's points on the scale; the longest look sets its lower end. */
export interface Field {
  readonly values: Float32Array;
  readonly floorLog: number;
}

export function fieldOf(eye: Eye): Field {
  const bits = sampleBits(eye);
  const longest = eye.pts.reduce((most, point) => Math.max(most, (point?.smp ?? 0) * bits), 1);
  const floorLog = -Math.log10(longest);
  const place = (point: EyePoint | undefined) =>
    point ? cellT(point.err, Math.max(1, point.smp * bits), floorLog) : 1;
  return {
    values: Float32Array.from({ length: eye.cols * eye.rows }, (_, i) => place(eye.pts[i])),
    floorLog,
  };
}

/** 256 opaque pixels along the scale, one flat colour for each decade of error rate. */
export function colourTable(floorLog: number): Uint32Array {
  const decades = Math.max(1, HALF - floorLog);
  const bytes = new Uint8Array(4 * 256);
  for (let i = 0; i < 256; i++) {
    const band = Math.min(1, Math.floor((i / 255) * decades) / decades);
    bytes.set([...tRGB(band), 255], 4 * i);
  }
  return new Uint32Array(bytes.buffer);
}
