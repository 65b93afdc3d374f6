/** Runs that start on the second: however quickly one is over, nothing follows until the next. */

import { busySeconds } from "../../../core/shared/pacing.ts";
import type { SentFrame, TrafficPlanConfig } from "./config.ts";
import type { PlanFigures } from "./figures.ts";
import type { Lap } from "./lap.ts";
import { loopSeconds } from "./loop.ts";
import { timeInBands } from "./windows.ts";

type Sent = Pick<TrafficPlanConfig, "frames" | "port" | "profile">;

/**
 * The lap of a list that is sent in runs of so many frames, for which it starts over as often as it
 * takes. A second that finds the last run still going starts none.
 */
export function inRuns(lap: Lap, { frames, port, profile }: Sent, length: number): Lap {
  const times = (place: number) => Math.max(0, Math.ceil((length - place) / frames.length));
  const total = (amount: (frame: SentFrame) => number) =>
    frames.reduce(
      (all, frame, place) => (frame.port === port ? all + times(place) * amount(frame) : all),
      0,
    );
  const [busy, ours] = [total(busySeconds), total(() => 1)];

  // a run is over once its last frame has begun
  const before = length - 1;
  const rest = profile ? 0 : before % frames.length;
  const restSeconds = loopSeconds(frames.slice(0, rest));
  function secondsTaken(seconds: number): number {
    if (seconds === Number.POSITIVE_INFINITY) return seconds;
    return Math.floor(((before - rest) / frames.length) * seconds + restSeconds) + 1;
  }
  return {
    ...lap,
    share: (seconds) => Math.min(100, (100 * busy) / secondsTaken(seconds)),
    fps: (seconds) => ours / secondsTaken(seconds),
  };
}

/** The figures of runs: a meter of less than a second reads an endless list, or nothing. */
export function withIdle(runs: PlanFigures, endless: PlanFigures, window: number): PlanFigures {
  const sending = endless.share > 0 ? Math.min(1, runs.share / endless.share) : 0;
  const idle = timeInBands([0]);
  const bands =
    window >= 1
      ? timeInBands(runs.load.map(({ v }) => v))
      : endless.bands.map((time, band) => time * sending + (idle[band] ?? 0) * (1 - sending));
  return { ...runs, bands };
}
