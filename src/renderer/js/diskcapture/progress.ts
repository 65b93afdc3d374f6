/**
 * Follows a unit's capture to disk through its readings: how fast it writes, and how many frames it
 * loses. Two counts tell of lost frames, and the greater one holds:
 *
 * - The capture's own count begins at 0. Some units have none, and it is gone once the capture ends.
 * - The unit's count goes on from one capture to the next. What it held before this one is taken off.
 *
 * Both counts are renewed only once a second. So a reading may tell a loss that is older than the
 * reading before it: the capture that lost those frames may have ended, and another one begun.
 */

import type { CaptureStatus, Reading } from "../../../core/shared/reading.ts";
import { type Drops, NONE, totalOf, UnitDrops } from "./unitdrops.ts";

/** For so many readings, the unit's count may still grow by what it dropped before the capture. */
const NEW_READINGS = 3;

/**
 * After so many idle readings without a dropped frame, a unit is trusted to drop none while nobody
 * captures. Fewer are enough where a capture ran for a part of the second that is told, which holds
 * its beginning or its end, or where it has lost frames before.
 */
const TRUSTED_AFTER = 10;
const SOON_TRUSTED_AFTER = 2;

export class CaptureProgress {
  running = false;
  /** The last one that could be read. */
  status: CaptureStatus | null = null;
  /** Frames that this capture lost, or the last one when none runs; null before the first. */
  lost: Drops | null = null;
  /** The newest reading is the first to tell that an ended capture lost frames in its last second. */
  lostLate = false;
  /** Bits a second; null until two readings of one capture have come. */
  speed: number | null = null;

  private readonly unit = new UnitDrops();
  /**
   * How much of the unit's count is older than the capture. Frames of which nobody can tell yet
   * whether the capture lost them are in `olderAtMost`, and not in `olderAtLeast`.
   */
  private olderAtLeast = NONE;
  private olderAtMost = NONE;
  /** The capture's last reading told more lost frames. */
  private isLosing = false;
  /** The capture's own count, both kinds in one. */
  private own = 0;
  /** An old driver never tells a capture's own count. */
  private tellsOwn = false;
  /** Readings since a capture last began or ended. Those without the unit's count are left out. */
  private readings = Number.POSITIVE_INFINITY;
  /** A capture has ended, and the unit has not told its count since. */
  private hasEnded = false;
  private written: { readonly bytes: number; readonly at: number } | null = null;

  /** `now` is in milliseconds, on any clock. Answers whether more frames were lost. */
  take(reading: Reading, now: number): boolean {
    const { counters, capture, captureState, captureEnds } = reading;
    this.lostLate = false;
    const { unit } = this;
    // The window's first reading lacks the capture's status, but the next one is compared with its
    // count. A later reading without the status is left out, and the next one tells for both.
    if (capture || !this.status) unit.take(reading);
    if (!capture) return false;
    if (!unit.before) this.olderAtLeast = this.olderAtMost = unit.count;
    this.tellsOwn ||= !!captureState;

    // Another capture may have begun since the last reading, or begun and ended.
    const ended = !!captureEnds?.length;
    const written = this.status?.bytesWritten ?? 0;
    const isAnother = !this.running || ended || capture.bytesWritten < written;
    const began = capture.running && isAnother;
    const passed = ended && !this.running && !capture.running;
    const beganLast = this.running && this.readings === 1;
    this.status = capture;
    this.running = capture.running;

    // Right behind the end of a capture, this program's or another's, the unit tells what that one
    // lost last. The next capture may run by then: these frames are older than it, unless it tells
    // a loss itself.
    const isBehind = this.hasEnded || !unit.isAlone;
    const isOlder = isBehind && !ownCountOf(captureState);
    this.lostLate = this.hasEnded && isOlder && unit.hasGrown && unit.isQuiet(TRUSTED_AFTER);
    this.hasEnded = ended || (this.hasEnded && !counters);

    if (began || passed) {
      const before = isOlder ? null : unit.before;
      this.olderAtMost = (passed && before) || unit.count;
      this.olderAtLeast =
        (!ended && unit.isQuiet(SOON_TRUSTED_AFTER) && before) || this.olderAtMost;
      this.lost = NONE;
      this.isLosing = false;
      this.own = 0;
      this.written = null;
    } else if (beganLast && isOlder) {
      this.olderAtLeast = this.olderAtMost = unit.count;
    }
    if (began || ended) this.readings = 1;
    else if (counters) this.readings++;
    this.measureSpeed(now);
    if (capture.running) return this.countDrops(captureState);
    if (this.readings <= 2) return this.countLast(ended);
    if (counters && !isBehind) unit.learnIdle();
    return false;
  }

  /**
   * Counts the frames that the unit tells with the capture's end, and one reading later. It may have
   * dropped them after the end. They count for the capture if the unit is trusted, or else if the
   * capture was losing frames anyway.
   */
  private countLast(ended: boolean): boolean {
    const { unit } = this;
    const hasLost = totalOf(this.lost ?? NONE) > 0;
    if (unit.isQuiet(ended || hasLost ? SOON_TRUSTED_AFTER : TRUSTED_AFTER)) {
      this.olderAtMost = this.olderAtLeast;
      return this.countDrops();
    }
    return ended && this.isLosing && this.countDrops();
  }

  private countDrops(state?: Reading["captureState"]): boolean {
    const isNew = this.running && this.readings <= NEW_READINGS;
    // The capture's own count comes after its first full second, and may be refused.
    if (isNew && this.tellsOwn && !state?.statsValid) return false;
    const own = ownCountOf(state);
    this.own = own ?? this.own;

    // The unit may tell a loss one reading before the capture does. While the capture tells none,
    // only what the unit told a reading ago is older for certain. Once the capture tells its first
    // loss, it has lost all frames that were uncertain until then.
    const { count } = this.unit;
    if (own === 0) {
      if (this.readings > 1) this.olderAtLeast = this.olderAtMost;
      if (isNew) this.olderAtMost = count;
    } else if (own !== null) {
      this.olderAtMost = this.olderAtLeast;
    }
    if (count.hardware < this.olderAtMost.hardware) {
      // The unit's counters were cleared.
      this.olderAtLeast = this.olderAtMost = { ...this.olderAtMost, hardware: count.hardware };
    }
    const older = this.olderAtMost;
    const software = Math.max(0, count.software - older.software);
    const hardware = Math.max(count.hardware - older.hardware, this.own - software);
    const before = totalOf(this.lost ?? NONE);
    this.lost = { hardware, software };
    this.isLosing = totalOf(this.lost) > before;
    return this.isLosing;
  }

  /** The unit reports a running total only. */
  private measureSpeed(now: number): void {
    const before = this.written;
    this.speed = null;
    this.written =
      this.running && this.status ? { bytes: this.status.bytesWritten, at: now } : null;
    if (!before || !this.written) return;
    const [bytes, ms] = [this.written.bytes - before.bytes, now - before.at];
    if (ms > 0) this.speed = (bytes * 8000) / ms;
  }
}

/** Frames that the capture to disk has counted as lost itself; null where it does not tell. */
function ownCountOf(state: Reading["captureState"]): number | null {
  if (state?.kind !== "disk" || !state.statsValid) return null;
  const [a, b] = state.dropped;
  return a === null || b === null ? null : a + b;
}
