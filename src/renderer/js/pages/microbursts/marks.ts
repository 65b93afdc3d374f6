/** Where the picked bursts stand on a timeline. */

import { ageToU, BAND_HI, BAND_STEP } from "../../chart/agechart.ts";
import type { ChartMark } from "../../chart/historychart.ts";

/**
 * One mark for each of the axis' buckets. Buckets lie on absolute time, as the curve's do: a mark
 * stands at its sample, and does not flicker as it moves. `t` is the instant at the right edge.
 * The samples of the older bands stand at their bucket's end, but no mark leaves its band for it.
 */
export function eventMarks(instants: readonly number[], t: number): ChartMark[] {
  const starts = new Set<number>();
  for (const instant of instants) {
    const age = t - instant;
    const band = age < 0 ? -1 : BAND_HI.findIndex((end) => age < end);
    const step = BAND_STEP[band];
    if (step) starts.add(Math.floor(instant / step) * step * BAND_HI.length + band);
  }
  return Array.from(starts, (start) => {
    const band = start % BAND_HI.length;
    const age = t - Math.floor(start / BAND_HI.length);
    const sample =
      band === 0 ? age : Math.max(BAND_HI[band - 1] ?? 0, age - (BAND_STEP[band] ?? 0));
    return { u: ageToU(sample), kind: "event" as const };
  });
}
