/**
 * Finds out at which speed a port ran in a finished second. The unit tells of a second up to two
 * seconds late, and the port may have changed its speed by then.
 */

import { WINDOW_CLOCKS } from "../../../../core/shared/detectorclock.ts";
import type { SecondSummary } from "../../../../core/shared/microburst.ts";
import { BINS, type WindowScale } from "./detector.ts";

/** What a detector measures against. */
export interface Rate {
  /** Bytes that a full link carries in a clock. */
  readonly bpc: number;
  readonly winScale: WindowScale;
}

export const TEN_GIG: Rate = { bpc: 8, winScale: 1 };

/**
 * At 1 Gb/s the bins hold bursts that are eight times longer, so the longest one mostly lasted longer
 * than its bin allows at 10 Gb/s. Where it did not, or is in the last bin, which has no end, the
 * bytes tell: in the time that the link was full, 10 Gb/s would have carried more of them.
 */
function ranAt1G({ hist, longestClocks, bytes, saturatedClocks }: SecondSummary): boolean {
  const last = hist.findLastIndex((count) => count > 0);
  const isBeyond = last < BINS - 1 && longestClocks >= WINDOW_CLOCKS[0] * 2 ** last;
  return isBeyond || bytes < (saturatedClocks * TEN_GIG.bpc) / 2;
}

/**
 * Chooses from the rates that were told last the one that the second was measured against. A second
 * without bursts does not show it and gets the fastest, since a slower one could make the link seem
 * fuller than it was.
 */
export function rateOf(second: SecondSummary, told: readonly Rate[]): Rate {
  const isSlow = ranAt1G(second);
  return told.reduce((one, other) => (other.bpc < one.bpc === isSlow ? other : one));
}
