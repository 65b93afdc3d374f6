/** What the traffic plan shows: the load over time, and how the time divides between loads. */

import { busySeconds } from "../../../core/shared/pacing.ts";
import { cycleSteps, population, walk } from "../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";
import type { SentFrame, TrafficPlanConfig } from "./config.ts";
import { type JitterEffect, jitterEffect, jitteredWindows, newDraws } from "./jitter.ts";
import { average, heldSeconds, type Lap, lapOf } from "./lap.ts";
import { everySecond, loopOf, loopSeconds } from "./loop.ts";
import { inRuns, withIdle } from "./run.ts";
import { runningMeans, timeInBands, windowsOf } from "./windows.ts";

export interface PlanFigures {
  /** Shares of the link in percent, each held until the next; times in seconds. */
  readonly load: readonly { readonly t: number; readonly v: number }[];
  readonly span: number;
  /** How long it lasts until everything begins anew, in seconds. */
  readonly cycle: number;
  /** The percentage of the time in each band, as windows of the chosen length read it. */
  readonly bands: readonly number[];
  /** On average. */
  readonly share: number;
  readonly bps: number;
  readonly fps: number;
  /** Null without a jitter, and where no frame is there to be moved. */
  readonly jitter: JitterEffect | null;
}

/** Null where nothing is sent. */
export function planFigures(config: TrafficPlanConfig, window: number): PlanFigures | null {
  const { frames, port, profile, run } = config;
  const lap = lapOf(frames, port);
  if (!lap) return null;
  const figuresOf = (sent: Lap) =>
    profile ? shaped(sent, profile, window) : looped(sent, config, window);
  const endless = figuresOf(lap);
  return run === null ? endless : withIdle(figuresOf(inRuns(lap, config, run)), endless, window);
}

/** As many tell how the jitter spreads the loads. */
const WINDOWS = 320;

function shaped(lap: Lap, profile: GeneratorProfile, window: number): PlanFigures {
  const { mode, minWords: lo, maxWords: hi } = profile;
  const step = profile.stepEighths / 8;
  const steps = cycleSteps(mode, lo, hi);
  const held = (value: number) => heldSeconds(lap, profile, value);
  const shareAt = (value: number) => lap.share(held(value));

  const values = population(mode, lo, hi);
  const share = average(values, shareAt);

  function bands(): readonly number[] {
    if (window > step) {
      // the shape moves on within a window
      const length = Math.round(window / step);
      const shares = walk(mode, lo, hi, Math.max(steps, length + 1)).map(shareAt);
      return timeInBands(runningMeans(shares, length));
    }
    const each = Math.ceil(WINDOWS / values.length);
    const draw = newDraws();
    const ofValues = values.map((value) =>
      timeInBands(jitteredWindows(lap, profile, value, draw, window, each)),
    );
    return (ofValues[0] ?? []).map((_, band) => average(ofValues, (times) => times[band] ?? 0));
  }

  return {
    load: walk(mode, lo, hi, steps).map((value, place) => ({ t: place * step, v: shareAt(value) })),
    span: steps * step,
    cycle: steps * step,
    bands: bands(),
    share,
    bps: (share / 100) * lap.lineBps,
    fps: average(values, (value) => lap.fps(held(value))),
    jitter: profile.jitterWords > 0 && share > 0 ? jitterEffect(lap, profile) : null,
  };
}

function looped(lap: Lap, { frames, port, run }: TrafficPlanConfig, window: number): PlanFigures {
  const seconds = loopSeconds(frames);
  const share = lap.share(seconds);
  const busy = (frame: SentFrame) => (frame.port === port ? 100 * busySeconds(frame) : 0);
  const seen = everySecond(frames, busy);
  const load = run === null ? seen : seen.map(() => share);
  const windows = Math.max(40, Math.min(2000, Math.ceil((2 * seconds) / window)));
  // of a loop that is much shorter, all windows are alike
  const read = seconds > window / 50 ? windowsOf(loopOf(frames, busy), window, windows) : [share];
  return {
    load: load.map((v, t) => ({ t, v: Math.min(100, v) })),
    span: load.length,
    cycle: seconds,
    bands: timeInBands(read),
    share,
    bps: (share / 100) * lap.lineBps,
    fps: lap.fps(seconds),
    jitter: null,
  };
}
