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

  /** The unit's count, and what of it is older than the capture. */
  private counted: Drops | null = null;
  private older = { ...NONE };
  /** The capture's own count, both kinds in one, as last told and as told before that. */
  private own = 0;
  private ownBefore = 0;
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
    const counted = {
      hardware: counters?.[DROPPED_SLOT] ?? before?.hardware ?? 0,
      software: dropped ?? before?.software ?? 0,
    };
    this.counted = counted;
    this.tellsOwn ||= !!captureState;
    if (!capture) return false;
    // another one may have begun since the last reading, or begun and ended
    const ended = !!captureEnds?.length;
    const written = this.status?.bytesWritten ?? 0;
    const isAnother = !this.running || ended || capture.bytesWritten < written;
    const began = capture.running && isAnother;
    const passed = ended && !this.running && !capture.running;
    this.status = capture;
    this.running = capture.running;
    if (began || passed) {
      this.older = { ...((passed && before) || counted) };
      this.lost = NONE;
      this.own = 0;
      this.ownBefore = 0;
      this.written = null;
    }
    this.readings = began || ended ? 1 : this.readings + 1;
    this.measureSpeed(now);
    if (capture.running) return this.countDrops(reading, counted);
    // a unit that also drops frames while nobody captures may have done so since the end
    if (ended) return this.quiet > 1 && this.countDrops(reading, counted);
    // the first reading after a capture may still tell what that lost
    const isIdle = before !== null && this.readings > 2;
    if (isIdle && counters) this.quiet = counted.hardware > before.hardware ? 0 : this.quiet + 1;
    return false;
  }

  private countDrops({ counters, captureState }: Reading, counted: Drops): boolean {
    const { older } = this;
    const isNew = this.running && this.readings <= NEW_READINGS;
    const ownBefore = this.ownBefore;
    this.ownBefore = this.own;
    // the capture's own count comes after its first full second, and may be refused
    if (isNew && this.tellsOwn && !captureState?.statsValid) return false;
    const own = ownCountOf(captureState);
    this.own = own ?? this.own;

    const software = Math.max(0, counted.software - older.software);
    if (counters) {
      // The unit has counted by now what the capture told two readings ago: only the rest can be
      // older. While the capture is new, all of that is, as its own count tells what it loses.
      const rest = counted.hardware - Math.max(0, ownBefore - software);
      older.hardware = isNew && own !== null ? rest : Math.min(older.hardware, rest);
    }
    const hardware = Math.max(counted.hardware - older.hardware, this.own - software);
    const before = totalOf(this.lost ?? NONE);
    this.lost = { hardware, software };
    return totalOf(this.lost) > before;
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
