/**
 * The one load that no shape can raise: a list whose frames all follow each other at the shortest gap.
 */

import { frameSeconds } from "../../../../core/shared/pacing.ts";
import { sum } from "../../genplan/lap.ts";
import { descriptorsOf } from "./descriptors.ts";
import { outgoing } from "./outgoing.ts";
import type { PacketGenState } from "./records.ts";

/** In words, of which the engine leaves at least one. */
const SHORTEST_GAP = 1;

/** Whether the shape was made in the shaping card for such a list, which is still the one started. */
export function isTypedForFull(given: PacketGenState, now: PacketGenState): boolean {
  const { shaping, typedShape, frames, route } = now;
  if (shaping.mode === "off" || shaping !== typedShape) return false;
  if (frames !== given.frames || route !== given.route) return false;
  return descriptorsOf(given).every(
    ({ gapWords, gapMaxWords = 0 }) =>
      Math.max(gapWords || given.gap, gapMaxWords) === SHORTEST_GAP,
  );
}

/** The clocks of unit and window differ by less. */
const TOLERANCE = 0.05;

/** Whether such a list can have sent so many frames, in no less and no more than so many ms. */
export function canHaveSent(now: PacketGenState, sent: number, least: number, most: number) {
  const frames = outgoing(now);
  const lap = sum(frames, (frame) => frameSeconds(frame, SHORTEST_GAP));
  const ms = (1000 * lap * sent) / frames.length;
  return ms >= least * (1 - TOLERANCE) && ms <= most * (1 + TOLERANCE);
}
