/**
 * The jitter moves the gaps of a run of frames by one draw, so a short window reads another load than
 * the next one.
 */

import { population, xorshift } from "../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";
import { average, heldSeconds, jittered, type Lap, wordsAt } from "./lap.ts";
import { type Stretch, windowsOf } from "./windows.ts";

/** A window of more runs is drawn from so many, which spread wider than all of them would. */
const SAMPLE = 48;
const MOST_RUNS = 4000;

/** The same draws at every drawing: a plan must not flicker. */
export const newDraws = (): (() => number) => xorshift(0x1357bdf9);

/** The mean time that one draw lasts, for laps of so many seconds. */
const runSeconds = (
  { frames }: Lap,
  { jitterRunLo, jitterRunHi }: GeneratorProfile,
  seconds: number,
): number => (((jitterRunLo + jitterRunHi) / 2) * seconds) / frames;

/** The shares that windows read while the profile holds a value: at most `count` of them. */
export function jitteredWindows(
  lap: Lap,
  profile: GeneratorProfile,
  value: number,
  draw: () => number,
  window: number,
  count: number,
): readonly number[] {
  const { jitterWords, jitterRunLo, jitterRunHi } = profile;
  const words = wordsAt(profile, value);
  const seconds = heldSeconds(lap, profile, value);
  const mean = lap.share(seconds);
  if (jitterWords === 0 || mean === 0) return [mean];

  function* runs(most: number): Iterable<Stretch> {
    for (let run = 0; run < most; run++) {
      const by = (draw() % (2 * jitterWords + 1)) - jitterWords;
      const more = jitterRunHi > jitterRunLo ? draw() % (jitterRunHi - jitterRunLo + 1) : 0;
      const lapSeconds = lap.seconds(jittered(words, by));
      const frames = jitterRunLo + more;
      yield { load: lap.share(lapSeconds), seconds: (frames * lapSeconds) / lap.frames };
    }
  }

  const runsInWindow = window / runSeconds(lap, profile, seconds);
  if (runsInWindow <= SAMPLE) return windowsOf(runs(MOST_RUNS), window, count);
  const narrower = Math.sqrt(SAMPLE / runsInWindow);
  return Array.from({ length: count }, () => {
    let busy = 0;
    let time = 0;
    for (const { load, seconds } of runs(SAMPLE)) {
      busy += load * seconds;
      time += seconds;
    }
    return mean + (busy / time - mean) * narrower;
  });
}

export interface JitterEffect {
  /** Mean shares of the link with all gaps as wide, and as narrow, as the jitter makes them. */
  readonly loose: number;
  readonly tight: number;
  /** How long one draw lasts at the busy end, in seconds. */
  readonly burst: number;
  /** At the busy end a gap cannot become narrower, only wider. */
  readonly onFloor: boolean;
}

export function jitterEffect(lap: Lap, profile: GeneratorProfile): JitterEffect {
  const { mode, minWords: lo, maxWords: hi, jitterWords } = profile;
  const values = population(mode, lo, hi);
  const shareMoved = (by: number) =>
    average(values, (value) => lap.share(lap.seconds(jittered(wordsAt(profile, value), by))));
  const narrowest = wordsAt(profile, lo);
  return {
    loose: shareMoved(jitterWords),
    tight: shareMoved(-jitterWords),
    burst: runSeconds(lap, profile, lap.seconds(narrowest)),
    onFloor: narrowest - jitterWords < 1,
  };
}
