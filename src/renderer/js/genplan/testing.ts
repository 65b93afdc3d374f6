/** What the plan's tests draw it from. */

import { SHAPE } from "../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";
import type { SentFrame } from "./config.ts";

/** One of 60 bytes. */
export const frame = (more: Partial<SentFrame> = {}): SentFrame => ({
  wire: 72,
  oneGig: false,
  port: 0,
  gap: [1, 1],
  ...more,
});

/** Half of the link, held. */
export const profile = (more: Partial<GeneratorProfile> = {}): GeneratorProfile => ({
  mode: SHAPE.flat,
  stepEighths: 8,
  jitterWords: 0,
  minWords: 4,
  maxWords: 4,
  rateDomain: 1,
  frameBytes: 72,
  oscillate: 1,
  oscLoWords: 0,
  oscHiWords: 0,
  jitterRunLo: 1,
  jitterRunHi: 1,
  ...more,
});
