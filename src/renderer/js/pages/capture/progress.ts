/** Follows a unit's capture to disk through its readings: how fast it writes, what it loses. */

import { DROPPED_SLOT } from "../../../../core/shared/counters.ts";
import type { CaptureStatus, Reading } from "../../../../core/shared/reading.ts";

export interface Drops {
  readonly hardware: number;
  readonly software: number;
}

const NONE: Drops = { hardware: 0, software: 0 };

export class CaptureProgress {
  running = false;
  /** The last one that could be read. */
  status: CaptureStatus | null = null;
  /** Frames that this capture lost, or the last one when none runs; null before the first. */
  lost: Drops | null = null;
  /** Bits a second; null until two readings of one capture have come. */
  speed: number | null = null;

  /** The unit's own counts, which never start over. */
  private counted: Drops | null = null;
  private atStart = NONE;
  private written: { readonly bytes: number; readonly at: number } | null = null;

  /** `now` is in milliseconds, on any clock. Answers whether more frames were lost. */
  take({ counters, dropped, capture, captureEnds }: Reading, now: number): boolean {
    const before = this.counted;
    const counted = {
      hardware: counters?.[DROPPED_SLOT] ?? before?.hardware ?? 0,
      software: dropped ?? before?.software ?? 0,
    };
    this.counted = counted;
    if (!capture) return false;
    // another one may have begun since the last reading, or begun and ended
    const isAnother = !this.running || capture.bytesWritten < (this.status?.bytesWritten ?? 0);
    const began = capture.running && isAnother;
    const passed = !!captureEnds?.length && !this.running && !capture.running;
    this.status = capture;
    this.running = capture.running;
    if (began || passed) {
      this.atStart = (passed && before) || counted;
      this.lost = NONE;
    }
    this.measureSpeed(now);
    return (this.running || passed) && this.countDrops(counted);
  }

  private countDrops(counted: Drops): boolean {
    const { atStart } = this;
    const before = totalOf(this.lost ?? NONE);
    this.lost = {
      hardware: Math.max(0, counted.hardware - atStart.hardware),
      software: Math.max(0, counted.software - atStart.software),
    };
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
    if (ms > 0 && bytes >= 0) this.speed = (bytes * 8000) / ms;
  }
}

export const totalOf = ({ hardware, software }: Drops) => hardware + software;
