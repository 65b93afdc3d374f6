/**
 * What a page asks of its unit again and again. Each question takes the unit's time, so it goes out
 * with the readings while the page is shown, no sooner than it is due, and one at a time.
 */

import type { Reading } from "../../core/shared/reading.ts";

/** Readings come once a second, but not to the millisecond. */
const EARLY_MS = 100;

export interface Refresh {
  /** Asks anew; ends when what the unit says from here on is shown. */
  now(): Promise<void>;
  withReading(reading: Reading): void;
}

export function whileShown(root: HTMLElement, everyMs: number, ask: () => Promise<void>): Refresh {
  let askedAt = Number.NEGATIVE_INFINITY;
  let asking: Promise<void> | null = null;

  function now(): Promise<void> {
    if (asking) return asking.then(now, now);
    askedAt = performance.now();
    asking = ask().finally(() => {
      asking = null;
    });
    return asking;
  }

  return {
    now,
    withReading({ selfTest }) {
      const due = performance.now() - askedAt >= everyMs - EARLY_MS;
      if (due && !asking && !selfTest && root.isConnected) void now();
    },
  };
}
