/**
 * Follows a unit's capture to disk through its readings: how fast it writes, what it loses.
 *
 * Two counts tell of lost frames, each up to a second late. The capture's own starts with it, but
 * not every unit has one. The unit's may know of more, but never starts over: what was dropped
 * before the capture has to be taken off. The greater of both holds.
 */

import { DROPPED_SLOT } from "../../../core/shared/counters.ts";
import type { CaptureStatus, Reading } from "../../../core/shared/reading.ts";

export interface Drops {
  readonly hardware: number;
  readonly software: number;
}

const NONE: Drops = { hardware: 0, software: 0 };

/** For so many readings, the unit's count may still grow by what it dropped before the capture. */
const NEW_READINGS = 3;

export class CaptureProgress {
  running = false;
  /** The last one that could be read. */
  status: CaptureStatus | null = null;
  /** Frames that this capture lost, or the last one when none runs; null before the first. */
  lost: Drops | null = null;
  /** Bits a second; null until two readings of one capture have come. */
  speed: number | null = null;

  /** The unit's count; null before it was ever told. */
  private counted: Drops | null = null;
  /** How much of it is older than the capture, at least and at most. */
  private olderAtLeast = NONE;
  private olderAtMost = NONE;
  /** The capture's last reading told more lost frames. */
  private isLosing = false;
  /** The capture's own count, both kinds in one. */
  private own = 0;
  /** An old driver never tells a capture's own count. */
  private tellsOwn = false;
  /** Readings since a capture last began or ended. */
  private readings = Number.POSITIVE_INFINITY;
  /** Readings in a row in which the unit, idle, had dropped nothing. */
  private quiet = 0;
  private written: { readonly bytes: number; readonly at: number } | null = null;

  /** `now` is in milliseconds, on any clock. Answers whether more frames were lost. */
  take(reading: Reading, now: number): boolean {
    const { counters, dropped, capture, captureState, captureEnds } = reading;
    const before = this.counted;
    if (counters) {
      const software = dropped ?? before?.software ?? 0;
      this.counted = { hardware: counters[DROPPED_SLOT] ?? 0, software };
    }
    const counted = this.counted ?? NONE;
    if (!before) this.olderAtLeast = this.olderAtMost = counted;
    this.tellsOwn ||= !!captureState;
    if (!capture) return false;
    // another one may have begun since the last reading, or begun and ended
    const ended = !!captureEnds?.length;
    const written = this.status?.bytesWritten ?? 0;
    const isAnother = !this.running || ended || capture.bytesWritten < written;
    const began = capture.running && isAnother;
    const passed = ended && !this.running && !capture.running;
    // idle, the unit drops nothing: what it has counted since the last reading is a capture's
    const isQuiet = this.quiet > 1;
    this.status = capture;
    this.running = capture.running;
    if (began || passed) {
      this.olderAtMost = (passed && before) || counted;
      this.olderAtLeast = (isQuiet && !ended && before) || this.olderAtMost;
      this.lost = NONE;
      this.isLosing = false;
      this.own = 0;
      this.written = null;
    }
    this.readings = began || ended ? 1 : this.readings + 1;
    this.measureSpeed(now);
    if (capture.running) return this.countDrops(captureState, counted);
    // A unit that also drops frames while nobody captures may have done so since the end: what it
    // tells then counts only for a capture that was losing frames before.
    if (ended) return (isQuiet || this.isLosing) && this.countDrops(captureState, counted);
    // what a capture lost last may be told a reading after its end
    const hadLost = totalOf(this.lost ?? NONE) > 0;
    if (this.readings === 2) return isQuiet && hadLost && this.countDrops(captureState, counted);
    if (before && counters) this.quiet = counted.hardware > before.hardware ? 0 : this.quiet + 1;
    return false;
  }

  private countDrops(state: Reading["captureState"], counted: Drops): boolean {
    const isNew = this.running && this.readings <= NEW_READINGS;
    // the capture's own count comes after its first full second, and may be refused
    if (isNew && this.tellsOwn && !state?.statsValid) return false;
    const own = ownCountOf(state);
    this.own = own ?? this.own;

    // The unit may tell a loss a reading sooner than the capture does: what it has counted last is
    // taken for older while the capture tells none, and for the capture's with its first loss.
    if (own === 0) {
      if (this.readings > 1) this.olderAtLeast = this.olderAtMost;
      if (isNew) this.olderAtMost = counted;
    } else if (own !== null) {
      this.olderAtMost = this.olderAtLeast;
    }
    if (counted.hardware < this.olderAtMost.hardware) {
      // counters cleared on the unit
      this.olderAtMost = { ...this.olderAtMost, hardware: counted.hardware };
    }
    const older = this.olderAtMost;
    const software = Math.max(0, counted.software - older.software);
    const hardware = Math.max(counted.hardware - older.hardware, this.own - software);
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

export const totalOf = ({ hardware, software }: Drops) => hardware + software;
