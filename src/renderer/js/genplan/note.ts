/** The traffic plan in one sentence. */

import { SHAPE } from "../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";
import { t } from "../i18n.ts";
import { fixed } from "../locale.ts";
import type { TrafficPlanConfig } from "./config.ts";
import type { PlanFigures } from "./figures.ts";
import { fmtBps, fmtPps, fmtSeconds } from "./formats.ts";
import type { JitterEffect } from "./jitter.ts";

/**
 * `figures` must come from the same config: the profile picks the sentence, and the figures fill
 * it in.
 */
export function noteOf(
  { profile, captureDeltas }: TrafficPlanConfig,
  figures: PlanFigures,
): string {
  const mean = fixed(figures.share, 1);
  const fps = fmtPps(figures.fps);
  if (profile) {
    const load = t(
      "{cyc} - {mean} % of the link on average, {rate}, {fps} - frames of {b} bytes on the wire",
      { cyc: cycle(profile, figures), mean, rate: fmtBps(figures.bps), fps, b: profile.frameBytes },
    );
    const swing = t(
      ". The gap alternates between the two words either side of the target, so the mean is exact rather than rounded to the 8-byte grid",
    );
    // `figures.jitter` is null without a jitter and also where the profile sends nothing, so the
    // sentence then ends with the swing.
    return load + swing + (figures.jitter ? jitterNote(profile, figures.jitter) : "");
  }
  // The loop's duration is its average, as each gap may be drawn from a range.
  return t("{how}: the table in a loop of {s} - {mean} % of the link on average, {rate}, {fps}", {
    how: t(captureDeltas ? "Capture deltas" : "Fixed gap"),
    s: fmtSeconds(figures.cycle),
    mean,
    rate: fmtBps(figures.bps, 1),
    fps,
  });
}

/**
 * A random shape has no cycle to tell, since the steps shown are one run of draws; it gives the
 * time between draws instead, so `stepEighths` 1 reads as 125.0 ms.
 */
function cycle({ mode, stepEighths }: GeneratorProfile, figures: PlanFigures): string {
  if (mode === SHAPE.flat) return t("held");
  return mode === SHAPE.random
    ? t("a draw every {s}, one run shown", { s: fmtSeconds(stepEighths / 8) })
    : t("a cycle of {s}", { s: fmtSeconds(figures.cycle) });
}

function jitterNote(
  { jitterWords, jitterRunLo, jitterRunHi }: GeneratorProfile,
  { loose, tight, burst, onFloor }: JitterEffect,
): string {
  // The lower load belongs to the wider gaps, hence `loose` for {lo} and `tight` for {hi}.
  const moved = t(
    ". Jitter moves each frame between {lo} and {hi} % of the link around that, ± {w} words",
    { lo: fixed(loose, 1), hi: fixed(tight, 1), w: jitterWords },
  );
  // The upper bound decides: if it is 1, no draw outlasts a frame. `burst` is in seconds, so
  // 0.0002016 reads as 202 µs.
  const run =
    jitterRunHi > 1
      ? t(
          ", and one draw covers {a} to {b} frames in a row, so it arrives in bursts of about {us} µs",
          { a: jitterRunLo, b: jitterRunHi, us: Math.round(burst * 1e6) },
        )
      : t(", drawn anew for every frame");
  const floor = t(
    ". At the busy end the gap is already at the floor of one word, so there the spread can only lengthen it and the average falls",
  );
  // The floor matters once the narrowest gap less the jitter falls below one word: 1 - 3 does, 11
  // - 10 does not.
  return moved + run + (onFloor ? floor : "");
}
