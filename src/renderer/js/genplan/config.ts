import type { PacedFrame } from "../../../core/shared/pacing.ts";
import type { PortIndex } from "../../../core/shared/ports.ts";
import type { GeneratorProfile } from "../../../core/shared/unitrecords.ts";

/** A frame of the list as it leaves. */
export interface SentFrame extends PacedFrame {
  readonly port: PortIndex;
  /**
   * The least and the most idle words behind it: each gap is drawn between the two. A profile has
   * gaps of its own.
   */
  readonly gap: readonly [least: number, most: number];
}

/** What the traffic plan is drawn from. */
export interface TrafficPlanConfig {
  /** In the order in which they are sent. */
  readonly frames: readonly SentFrame[];
  /** Whose link the plan is drawn for. */
  readonly port: PortIndex;
  /** As the unit is given it; null for none. */
  readonly profile: GeneratorProfile | null;
  /** How many frames each second starts a run of; null where the list goes on without an end. */
  readonly run: number | null;
  /** The gaps are those of a capture. */
  readonly captureDeltas: boolean;
}
