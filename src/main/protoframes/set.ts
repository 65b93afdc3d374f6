/** A conversation for the generator, with its own pace. */

import type { FrameModifiers } from "../../core/shared/bridge.ts";
import { frameCost, PREAMBLE_AND_FCS } from "../../core/shared/pacing.ts";

export const US = 1000;
export const MS = 1000 * US;

export interface SetPlan {
  readonly id: string;
  readonly name: string;
  /** What the set is for. */
  readonly why: string;
  /** The wait after each frame, in nanoseconds. */
  readonly gaps: readonly number[];
  /** The frames, the same bytes every time. */
  readonly build: () => readonly Buffer[];
  /** What changes in each frame from lap to lap. */
  readonly mods?: readonly FrameModifiers[];
}

export interface ProtocolSet extends SetPlan {
  readonly kind: "protocol";
  /** The length of every frame on the wire. */
  readonly wire: readonly number[];
  /** When each frame leaves, in nanoseconds from the first. */
  readonly stamps: readonly number[];
  /** When the first frame would go again. */
  readonly spanNs: number;
}

const FCS = 4;
/** At 10 Gb/s. */
const NS_PER_BYTE = 0.8;

/** The set with what its frames and gaps come to. */
export function timed(set: SetPlan): ProtocolSet {
  const frames = set.build();
  if (frames.length !== set.gaps.length) {
    throw new Error(
      `protoframes: set ${set.id} has ${frames.length} frames and ${set.gaps.length} gaps`,
    );
  }
  const stamps: number[] = [];
  let spanNs = 0;
  for (const [i, { length }] of frames.entries()) {
    stamps.push(spanNs);
    spanNs += Math.round(NS_PER_BYTE * frameCost(length + PREAMBLE_AND_FCS)) + (set.gaps[i] ?? 0);
  }
  return {
    ...set,
    kind: "protocol",
    wire: frames.map(({ length }) => length + FCS),
    stamps,
    spanNs,
  };
}
