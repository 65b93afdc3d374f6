/** The traffic's shape as the unit takes it, and what it comes to. */

import { rateIndexForPercent } from "../../../../core/shared/pacing.ts";
import { SHAPE } from "../../../../core/shared/shapewalk.ts";
import type { GeneratorProfile } from "../../../../core/shared/unitrecords.ts";
import { heldSeconds, lapOf } from "../../genplan/lap.ts";
import { meanWire, outgoing, planPort } from "./outgoing.ts";
import type { PacketGenState } from "./records.ts";

/** The first bitstream that shapes the traffic. */
const SHAPES_FPGA = 452;
/** The first one whose jitter can hold a draw for more than one frame. */
const RUNS_FPGA = 462;

export const hasShapes = ({ fpga }: Pick<PacketGenState, "fpga">): boolean => fpga >= SHAPES_FPGA;

export const hasRuns = ({ fpga }: Pick<PacketGenState, "fpga">): boolean => fpga >= RUNS_FPGA;

export function profileOf(now: PacketGenState): GeneratorProfile {
  const { mode, domain, min, max, step, jitter, runLo, runHi } = now.shaping;
  const off = mode === "off";
  const frames = outgoing(now);
  // the unit makes a gap of a share as if every line had 10 Gb/s
  const tenths = frames.every(({ oneGig }) => oneGig) ? 10 : 1;
  const bound = (text: string) =>
    domain === "load"
      ? rateIndexForPercent(Number(text) / tenths)
      : Math.max(1, Math.round(Number(text)));
  const from = bound(min);
  const to = off || mode === "flat" || (domain === "gap" && max === "") ? from : bound(max);
  const runs = !off && hasRuns(now);
  return {
    mode: off ? SHAPE.flat : SHAPE[mode],
    stepEighths: Number(step),
    jitterWords: off ? 0 : Number(jitter),
    minWords: Math.min(from, to),
    maxWords: Math.max(from, to),
    rateDomain: domain === "load" && !off ? 1 : 0,
    frameBytes: meanWire(frames),
    // the unit alternates the whole words either side of a gap, so that the mean load is exact
    oscillate: 1,
    oscLoWords: 0,
    oscHiWords: 0,
    jitterRunLo: runs ? Number(runLo) : 1,
    jitterRunHi: runs ? Number(runHi) : 1,
  };
}

export const isSameProfile = (one: PacketGenState, other: PacketGenState): boolean =>
  JSON.stringify(profileOf(one)) === JSON.stringify(profileOf(other));

/** Whether the unit's own doings have changed what it is to be given: its firmware, a port's speed. */
export function isOutdated(
  now: PacketGenState,
  { fpga, speedCur }: Pick<PacketGenState, "fpga" | "speedCur">,
): boolean {
  if (now.fpga === fpga && now.speedCur === speedCur) return false;
  return !isSameProfile(now, { ...now, fpga, speedCur });
}

/** The busiest and the quietest share of the link that a profile holds; null without a frame. */
export function sharesAtBounds(now: PacketGenState): readonly [number, number] | null {
  const frames = outgoing(now);
  const lap = lapOf(frames, planPort(frames));
  if (!lap) return null;
  const profile = profileOf(now);
  const shareAt = (value: number) => lap.share(heldSeconds(lap, profile, value));
  return [shareAt(profile.minWords), shareAt(profile.maxWords)];
}
