/** The unit's readings, for who waits for one. */

import type { Reading } from "../../../../core/shared/reading.ts";

export interface Readings {
  /** False for one that came before: a page that is shown gets the newest again. */
  take(reading: Reading): boolean;
  /** What `find` first finds in a reading taken from now on; null when `ms` pass without. */
  next<Found>(find: (reading: Reading) => Found | null, ms: number): Promise<Found | null>;
}

export function createReadings(): Readings {
  const waiting = new Set<(reading: Reading) => void>();
  let newest = 0;
  return {
    take(reading) {
      if (reading.at === newest) return false;
      newest = reading.at;
      for (const look of waiting) look(reading);
      return true;
    },

    next(find, ms) {
      const since = Date.now();
      return new Promise((resolve) => {
        const end = (found: Parameters<typeof resolve>[0]) => {
          waiting.delete(look);
          clearTimeout(timer);
          resolve(found);
        };
        const look = (reading: Reading) => {
          const found = reading.at >= since ? find(reading) : null;
          if (found !== null) end(found);
        };
        const timer = setTimeout(() => end(null), ms);
        waiting.add(look);
      });
    },
  };
}
