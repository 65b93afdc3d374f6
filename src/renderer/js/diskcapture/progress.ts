/** Follows a unit's capture to disk through its readings: how fast it writes, what it loses. */

import { DROPPED_SLOT } from "../../../core/shared/counters.ts";
import type { CaptureStatus, Reading } from "../../../core/shared/reading.ts";

export interface Drops {
  readonly hardware: number;
  readonly software: number;
}

const NONE: Drops = { hardware: 0, software: 0 };

/** What the unit dropped before a capture may still come in up to the capture's third reading. */
const LATE = 3;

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
  /** The capture's own count, both kinds in one, as last told and as told before that. */
  private told = 0;
  private toldBefore = 0;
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
      this.atStart = (passed && before) || counted;
      this.lost = NONE;
      this.told = 0;
      this.toldBefore = 0;
      this.written = null;
    }
    this.readings = began || ended ? 1 : this.readings + 1;
    this.measureSpeed(now);
    if (capture.running) return this.countDrops(counted, captureState);
    // a unit that also drops frames while nobody captures may have done so since the end
    if (ended) return this.quiet > 1 && this.countDrops(counted);
    // the first reading after a capture may still tell what that lost
    const isIdle = before !== null && this.readings > 2;
    if (isIdle) this.quiet = counted.hardware > before.hardware ? 0 : this.quiet + 1;
    return false;
  }

  /**
   * The capture counts its own losses, also those before the first reading. The unit may know of
   * more, but its count goes on from what it dropped earlier. The greater of both holds.
   */
  private countDrops(counted: Drops, state?: Reading["captureState"]): boolean {
    const isNew = this.readings <= LATE;
    // a capture has no count of its own before its first second is over
    if (isNew && state?.kind === "disk" && !state.statsValid) return false;
    const told = countedBy(state);
    const software = Math.max(0, counted.software - this.atStart.software);
    // the unit has counted by now what the capture told two readings ago: only the rest can be older
    const rest = counted.hardware - Math.max(0, this.toldBefore - software);
    // and at first it is, as what was dropped before the start still comes in
    const isOlder = isNew && told !== null;
    const hardwareAtStart = isOlder ? rest : Math.min(this.atStart.hardware, rest);
    this.atStart = { ...this.atStart, hardware: hardwareAtStart };
    this.toldBefore = this.told;
    this.told = told ?? this.told;

    const before = totalOf(this.lost ?? NONE);
    const hardware = Math.max(counted.hardware - hardwareAtStart, this.told - software);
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
