/**
 * A unit's count of all frames that it has dropped since it started. Some units also drop frames
 * while nobody captures, and their idle readings show it. What any other unit counts around a
 * capture's end was lost by that capture.
 */

import { DROPPED_SLOT } from "../../../core/shared/counters.ts";
import type { Reading } from "../../../core/shared/reading.ts";

export interface Drops {
  readonly hardware: number;
  readonly software: number;
}

export const NONE: Drops = { hardware: 0, software: 0 };

export const totalOf = ({ hardware, software }: Drops) => hardware + software;

export class UnitDrops {
  count = NONE;
  /** The count of the reading before; null until the unit has told one. */
  before: Drops | null = null;
  private isKnown = false;
  /** The driver's own count, with what it dropped for others. */
  private dropped = 0;
  /** Frames are mirrored or captured into memory, and no capture to disk runs. */
  private isForOthers = false;
  /** Idle readings in a row without a dropped frame. */
  private quiet = 0;
  /** Readings since another program was last seen to take frames from the unit. */
  private sinceOthers = Number.POSITIVE_INFINITY;

  take({ counters, dropped = this.dropped, capture, captureState }: Reading): void {
    const wasForOthers = this.isForOthers;
    const isTaken = captureState?.mirrored || captureState?.statsValid;
    this.isForOthers = !capture?.running && !!isTaken;
    this.before = this.isKnown ? this.count : null;
    if (counters) {
      // These were dropped for others: a capture that has just begun has room for every frame.
      const forOthers = wasForOthers || this.isForOthers;
      const software = this.count.software + (forOthers ? 0 : dropped - this.dropped);
      this.count = { hardware: counters[DROPPED_SLOT] ?? 0, software };
      this.dropped = dropped;
      this.isKnown = true;
    }
    this.sinceOthers = captureState?.kind === "memory" ? 0 : this.sinceOthers + 1;
  }

  /** The newest reading told of more dropped frames. */
  get hasGrown(): boolean {
    return this.before !== null && totalOf(this.count) > totalOf(this.before);
  }

  /**
   * No other program has lost the frames that the newest reading told of. The unit may tell such a
   * loss up to two readings after that program was last seen.
   */
  get isAlone(): boolean {
    return this.sinceOthers > 2;
  }

  /** The unit has dropped nothing in its last `readings` idle ones, and no other program loses frames. */
  isQuiet(readings: number): boolean {
    return this.isAlone && this.quiet >= readings;
  }

  /** Learns from the newest reading, an idle one, whether the unit drops frames while nobody captures. */
  learnIdle(): void {
    if (this.before) this.quiet = this.hasGrown ? 0 : this.quiet + 1;
  }
}
