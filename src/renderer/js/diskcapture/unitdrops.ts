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

/** After so many idle readings without a dropped frame, the unit's earlier idle drops are forgotten. */
const REMEMBERED_FOR = 600;

export class UnitDrops {
  count = NONE;
  /** The count of the reading before; null until the unit has told one. */
  before: Drops | null = null;
  private isKnown = false;
  /** Idle readings in a row without a dropped frame. */
  private quiet = 0;
  /** Idle readings that told of dropped frames, as far as they are remembered. */
  private idleDrops = 0;
  /** Readings since another program was last seen to take frames from the unit. */
  private sinceOthers = Number.POSITIVE_INFINITY;

  take({ counters, dropped, captureState }: Reading): void {
    this.before = this.isKnown ? this.count : null;
    if (counters) {
      const software = dropped ?? this.count.software;
      this.count = { hardware: counters[DROPPED_SLOT] ?? 0, software };
      this.isKnown = true;
    }
    const isShared = captureState?.kind === "memory" || captureState?.mirrored;
    this.sinceOthers = isShared ? 0 : this.sinceOthers + 1;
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

  /** The unit has dropped nothing in its last two idle readings, and no other program loses frames. */
  get isQuiet(): boolean {
    return this.isAlone && this.quiet > 1;
  }

  /**
   * The unit is taken for one that drops no frames while idle: it has dropped none in so many idle
   * readings, and before them in one at most. That one may tell of a self test, or of a capture that
   * no reading saw.
   */
  isTrusted(readings: number): boolean {
    return this.isAlone && this.quiet >= readings && this.idleDrops < 2;
  }

  /** Learns from the newest reading, an idle one, whether the unit drops frames while nobody captures. */
  learnIdle(): void {
    if (!this.before) return;
    this.quiet = this.hasGrown ? 0 : this.quiet + 1;
    if (this.hasGrown) this.idleDrops++;
    else if (this.quiet >= REMEMBERED_FOR) this.idleDrops = 0;
  }
}
