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
  /** The capture's own count, both kinds in one: it knows what was lost before the first reading. */
  private told = 0;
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
    if (!capture) return false;
    // another one may have begun since the last reading, or begun and ended
    const ended = !!captureEnds?.length;
    const written = this.status?.bytesWritten ?? 0;
    const isAnother = !this.running || ended || capture.bytesWritten < written;
    const began = capture.running && isAnother;
    const passed = ended && !this.running && !capture.running;
    this.status = capture;
    this.running = capture.running;
    const told = countedBy(captureState);
    if (began || passed) {
      this.atStart = (passed && before) || counted;
      this.lost = NONE;
      this.told = 0;
      this.written = null;
    } else if (told === 0 && this.speed === null) {
      // The second reading: at the first one, the unit's count may still have been of before the start.
      this.atStart = { ...this.atStart, hardware: counted.hardware };
    }
    this.told = told ?? this.told;
    this.measureSpeed(now);
    return (this.running || passed) && this.countDrops(counted);
  }

  private countDrops(counted: Drops): boolean {
    const { atStart } = this;
    const before = totalOf(this.lost ?? NONE);
    const software = Math.max(0, counted.software - atStart.software);
    const hardware = Math.max(0, counted.hardware - atStart.hardware, this.told - software);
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
function countedBy(state: Reading["captureState"]): number | null {
  if (state?.kind !== "disk" || !state.statsValid) return null;
  const [a, b] = state.dropped;
  return a === null || b === null ? null : a + b;
}

export const totalOf = ({ hardware, software }: Drops) => hardware + software;
