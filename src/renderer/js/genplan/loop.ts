/** The list sent in a loop at its frames' own gaps. */

import { frameSeconds } from "../../../core/shared/pacing.ts";
import { spread } from "../../../core/shared/shapewalk.ts";
import type { SentFrame } from "./config.ts";
import { average, SAMPLES, sum } from "./lap.ts";
import { type Stretch, windowsOf } from "./windows.ts";

/** How long a frame and its gap take on average. */
const ownSeconds = (frame: SentFrame): number =>
  average(spread(...frame.gap, SAMPLES), (words) => frameSeconds(frame, words));

export const loopSeconds = (frames: readonly SentFrame[]): number => sum(frames, ownSeconds);

/** Something that each frame brings, spread over the frame and its gap; without an end. */
export function* loopOf(
  frames: readonly SentFrame[],
  amount: (frame: SentFrame) => number,
): Iterable<Stretch> {
  const stretches = frames.map((frame) => {
    const seconds = ownSeconds(frame);
    return { load: amount(frame) / seconds, seconds };
  });
  for (;;) yield* stretches;
}

const LEAST_SECONDS = 60;
const MOST_SECONDS = 3600;

/** What the frames bring in each second: in a loop at least, and in a minute. */
export function everySecond(
  frames: readonly SentFrame[],
  amount: (frame: SentFrame) => number,
): readonly number[] {
  const seconds = loopSeconds(frames);
  if (seconds <= 1) return Array<number>(LEAST_SECONDS).fill(sum(frames, amount) / seconds);
  const span = Math.min(MOST_SECONDS, Math.max(LEAST_SECONDS, Math.ceil(seconds)));
  return windowsOf(loopOf(frames, amount), 1, span);
}
