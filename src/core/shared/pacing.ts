/**
 * How the frame generator spaces frames, with the engine's own rounding: what is told beforehand is
 * what the counters show. The engine counts in words, also for a port at 1 Gb/s. `wire` is a frame's
 * length with preamble and FCS.
 */

import { type GeneratorFrame, MAX_SENT_GAP, MIN_FRAME_BYTES } from "./generatorframe.ts";

/** The engine's word: this many bytes, in this time. */
export const WORD = 8;
export const WORD_NS = 6.4;
/** What a frame's length on the wire has beside the bytes that the unit is given. */
export const PREAMBLE_AND_FCS = 12;
/** The idle between frames that the standard demands: it counts as used. */
export const MIN_IDLE = 12;

/** The bytes that the engine spends on a frame: its words, and always one more for its end. */
export const frameCost = (wire: number): number => (Math.floor(wire / WORD) + 1) * WORD;

/** The length of a frame on the wire, with preamble and FCS; a raw one brings its own. */
export const wireLength = ({
  data,
  preamble,
}: Pick<GeneratorFrame, "data" | "preamble">): number =>
  preamble > 0 ? data.length : Math.max(data.length, MIN_FRAME_BYTES) + PREAMBLE_AND_FCS;

export const wordSeconds = (words: number): number => (words * WORD_NS) / 1e9;

/** A frame as it is paced. */
export interface PacedFrame {
  readonly wire: number;
  /** Its port runs at 1 Gb/s, not at 10. */
  readonly oneGig: boolean;
}

export const lineRateBps = (oneGig: boolean): number => (oneGig ? 1e9 : 1e10);

/** How long the link counts as used by a frame, in seconds. */
export const busySeconds = ({ wire, oneGig }: PacedFrame): number =>
  ((wire + MIN_IDLE) * 8) / lineRateBps(oneGig);

/** At 1 Gb/s a port waits for the longer of the frame's time and its gap with two words more. */
export const GIGABIT_WORDS = 2;

/** The idle that the unit sends for a gap from one frame's start delimiter to the next one's. */
export function idleBehind({ wire, oneGig }: PacedFrame, words: number): number {
  const own = oneGig ? GIGABIT_WORDS : frameCost(wire) / WORD;
  return Math.min(Math.max(1, Math.round(words - own)), MAX_SENT_GAP);
}

/** How long a frame and the idle words behind it take, in seconds. */
export const frameSeconds = (frame: PacedFrame, words: number): number =>
  frame.oneGig
    ? Math.max(busySeconds(frame), wordSeconds(words + GIGABIT_WORDS))
    : wordSeconds(frameCost(frame.wire) / WORD + words);

/** The rate index at which the engine starts no frame. */
const RATE_PAUSE = 64;
/** Rate indices for each halving of the link. */
const RATE_STEPS = 4;

export const isPause = (index: number): boolean => index >= RATE_PAUSE;

/** The nearest rate index of a share in percent: 0 the whole link, 4 a half, 8 a quarter. */
export function rateIndexForPercent(percent: number): number {
  if (!(percent > 0)) return RATE_PAUSE;
  const index = Math.round(-RATE_STEPS * Math.log2(percent / 100));
  return Math.min(RATE_PAUSE - 1, Math.max(0, index));
}

export const ratePercentForIndex = (index: number): number =>
  isPause(index) ? 0 : 100 * 2 ** (-Math.max(0, index) / RATE_STEPS);

/** The shifts whose sum the engine takes for each quarter of an octave. */
const QUARTERS: readonly (readonly number[])[] = [
  [0],
  [0, 3, 4],
  [0, 2, 3, 5, 7],
  [0, 1, 3, 5, 6, 7],
];

/** The silence in whole bytes that the engine keeps at a rate index. */
export function idleForIndex(wire: number, index: number): number {
  if (isPause(index)) return Number.POSITIVE_INFINITY;
  const base = (wire + MIN_IDLE) * 256;
  const shifts = QUARTERS[index & 3] ?? [];
  const scaled = shifts.reduce((sum, shift) => sum + Math.floor(base / 2 ** shift), 0);
  // More than 32 bits for long frames at low rates.
  const slot = Math.floor((scaled * 2 ** (index >> 2)) / 256);
  return Math.max(0, slot - frameCost(wire));
}

/**
 * The same silence in words. The engine alternates the whole ones either side of it, so that this is
 * their mean.
 */
export const wordsForIndex = (wire: number, index: number): number =>
  Math.max(1, idleForIndex(wire, index) / WORD);
