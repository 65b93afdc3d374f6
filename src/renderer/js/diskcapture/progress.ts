/** Follows a unit's capture to disk through its readings: how fast it writes, what it loses. */

import { DROPPED_SLOT } from "../../../core/shared/counters.ts";
import type { CaptureStatus, Reading } from "../../../core/shared/reading.ts";

export interface Drops {
  readonly hardware: number;
  readonly software: number;
}

const NONE: Drops = { hardware: 0, software: 0 };

/** So many readings may pass before the unit's count and the capture's own, which lag, fit each other. */
const SETTLING = 3;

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
  /** How many readings have come since a capture last began or ended. */
  private readings = 0;
  /** How many idle ones since the unit last dropped frames while nobody captured. */
  private quiet = Number.POSITIVE_INFINITY;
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
    // the first reading after a capture may still tell what that lost
    if (!ended && !this.running && !capture.running && this.readings > 1) {
      this.quiet = counted.hardware > (before ?? counted).hardware ? 0 : this.quiet + 1;
    }
    this.status = capture;
    this.running = capture.running;
    const told = countedBy(captureState);
    if (began || passed) {
      this.atStart = (passed && before) || counted;
      this.lost = NONE;
      this.told = 0;
      this.written = null;
    }
    this.readings = began || ended ? 1 : this.readings + 1;
    const isNew = this.running && this.readings <= SETTLING;
    if (isNew && told === 0) this.atStart = { ...this.atStart, hardware: counted.hardware };
    this.measureSpeed(now);
    const isUnsure = this.running
      ? isNew && isUncounted(captureState)
      : !ended || this.quiet <= SETTLING; // the unit may have dropped them since the end
    return !isUnsure && this.countDrops(counted, told ?? this.told);
  }

  private countDrops(counted: Drops, told: number): boolean {
    const before = totalOf(this.lost ?? NONE);
    const software = Math.max(0, counted.software - this.atStart.software);
    if (this.told > 0) {
      // by now the unit has counted what the capture told a reading ago
      const most = counted.hardware - (this.told - software);
      this.atStart = { ...this.atStart, hardware: Math.min(this.atStart.hardware, most) };
    }
    this.told = told;
    const hardware = Math.max(0, counted.hardware - this.atStart.hardware, told - software);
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

/** A capture has no count of its own before its first second is over. */
const isUncounted = (state: Reading["captureState"]) => state?.kind === "disk" && !state.statsValid;

/** Frames that the capture to disk has counted as lost itself; null where it does not tell. */
function countedBy(state: Reading["captureState"]): number | null {
  if (state?.kind !== "disk" || !state.statsValid) return null;
  const [a, b] = state.dropped;
  return a === null || b === null ? null : a + b;
}

export const totalOf = ({ hardware, software }: Drops) => hardware + software;
