/**
 * How the frame generator spaces frames, with the engine's own rounding: what is told beforehand is
 * what the counters show. The engine counts in words of eight bytes, 6.4 ns at 10 Gb/s. `wire` is a
 * frame's length with preamble and FCS; a share is in percent of the link.
 */

const WORD = 8;
/** The idle between frames that the standard demands: it counts as used. */
const MIN_IDLE = 12;

/** The bytes that the engine spends on a frame: its words, and always one more for its end. */
export const frameCost = (wire: number): number => (Math.floor(wire / WORD) + 1) * WORD;

/** Null without a frame or a gap. */
export const shareForGap = (wire: number, words: number | null): number | null =>
  words ? shareForIdle(wire, WORD * words) : null;

/** The share that a silence in whole bytes leaves on average; null without a frame. */
export function shareForIdle(wire: number, idle: number): number | null {
  if (!wire) return null;
  return Math.min(100, (100 * (wire + MIN_IDLE)) / (frameCost(wire) + Math.max(idle, WORD)));
}

/** The rate index at which the engine starts no frame. */
export const RATE_PAUSE = 64;
/** Rate indices for each halving of the link. */
const RATE_STEPS = 4;

export const isPause = (index: number): boolean => index >= RATE_PAUSE;

/** The nearest rate index of a share: 0 the whole link, 4 a half, 8 a quarter. */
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

/** The silence in whole bytes that the engine keeps at a rate index; null without a frame. */
export function idleForIndex(wire: number, index: number): number | null {
  if (!wire) return null;
  if (isPause(index)) return Number.POSITIVE_INFINITY;
  const base = (wire + MIN_IDLE) * 256;
  const shifts = QUARTERS[index & 3] ?? [];
  const scaled = shifts.reduce((sum, shift) => sum + Math.floor(base / 2 ** shift), 0);
  // More than 32 bits for long frames at low rates.
  const slot = Math.floor((scaled * 2 ** (index >> 2)) / 256);
  return Math.max(0, slot - frameCost(wire));
}

/** The same silence in whole words, as a single held gap has it. */
export function gapForIndex(wire: number, index: number): number | null {
  const idle = idleForIndex(wire, index);
  return idle === null ? null : Math.max(1, Math.round(idle / WORD));
}
