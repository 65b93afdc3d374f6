/** What one lap of the list comes to on a port's link. */

import {
  busySeconds,
  frameSeconds,
  GIGABIT_WORDS,
  lineRateBps,
  wordSeconds,
  wordsForIndex,
} from "../../../core/shared/pacing.ts";
import type { PortIndex } from "../../../core/shared/ports.ts";
import { spread } from "../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";
import type { SentFrame } from "./config.ts";

export interface Lap {
  /** What a lap of so many seconds is on the link: its share in percent, and frames a second. */
  share(seconds: number): number;
  fps(seconds: number): number;
  /** How long it lasts with the same idle words behind every frame. */
  seconds(words: number): number;
  /** Frames of both ports. */
  readonly frames: number;
  readonly lineBps: number;
}

export const sum = <Item>(items: readonly Item[], of: (item: Item) => number): number =>
  items.reduce((total, item) => total + of(item), 0);

export const average = <Item>(items: readonly Item[], of: (item: Item) => number): number =>
  sum(items, of) / items.length;

/** Null while the port sends nothing. */
export function lapOf(frames: readonly SentFrame[], port: PortIndex): Lap | null {
  const ours = frames.filter((frame) => frame.port === port);
  const [first] = ours;
  if (!first) return null;
  const busy = sum(ours, busySeconds);
  // the same as `frameSeconds` of each frame: a plan asks for many thousands of laps
  const fast = frames.filter(({ oneGig }) => !oneGig);
  const cost = sum(fast, (frame) => frameSeconds(frame, 0));
  const slow = sumOfLonger(frames.filter(({ oneGig }) => oneGig).map(busySeconds));
  return {
    // at the tightest gap some frames have a little less idle behind them than counts as theirs
    share: (seconds) => Math.min(100, (100 * busy) / seconds),
    fps: (seconds) => ours.length / seconds,
    seconds: (words) =>
      times(fast.length, wordSeconds(words)) + cost + slow(wordSeconds(words + GIGABIT_WORDS)),
    frames: frames.length,
    lineBps: lineRateBps(first.oneGig),
  };
}

/** Nothing lasts no time, even if each lasted for ever. */
const times = (count: number, each: number) => (count > 0 ? count * each : 0);

/** The sum of the times, each of them at least as long as it is told. */
function sumOfLonger(seconds: readonly number[]): (least: number) => number {
  const longest = [...seconds].sort((a, b) => b - a);
  const sums = [0];
  for (const each of longest) sums.push((sums.at(-1) ?? 0) + each);
  return (least) => {
    let longer = 0;
    for (let end = longest.length; longer < end; ) {
      const middle = (longer + end) >> 1;
      if ((longest[middle] ?? 0) > least) longer = middle + 1;
      else end = middle;
    }
    return (sums[longer] ?? 0) + times(longest.length - longer, least);
  };
}

/** As many of a range's values as its mean is taken from. */
export const SAMPLES = 41;

/** The idle words that a value of a profile's walk asks for. */
export const wordsAt = ({ rateDomain, frameBytes }: GeneratorProfile, value: number): number =>
  rateDomain ? wordsForIndex(frameBytes, value) : value;

/** An idle that the jitter has moved: it never goes below a word. */
export const jittered = (words: number, by: number): number => Math.max(1, words + by);

/** How long a lap lasts on average while a profile holds a value. */
export function heldSeconds(lap: Lap, profile: GeneratorProfile, value: number): number {
  const { jitterWords } = profile;
  const words = wordsAt(profile, value);
  return average(spread(-jitterWords, jitterWords, SAMPLES), (by) =>
    lap.seconds(jittered(words, by)),
  );
}
