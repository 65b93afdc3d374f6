/**
 * The speed that a finished second ran at. It is told up to two seconds late, and the port may have
 * changed its speed by then.
 */

import { WINDOW_CLOCKS } from "../../../../core/shared/detectorclock.ts";
import type { SecondSummary } from "../../../../core/shared/microburst.ts";
import { BINS, type WindowScale } from "./detector.ts";

/** What a detector measures against. */
export interface Rate {
  /** Bytes that the link carries in a clock. */
  readonly bpc: number;
  readonly winScale: WindowScale;
}

export const TEN_GIG: Rate = { bpc: 8, winScale: 1 };

/**
 * At 10 Gb/s no burst lasts beyond the end of the last bin that counted any; at 1 Gb/s, where the bins
 * are longer, the longest burst mostly does. Where it doesn't, and in the last bin, which has no end, the
 * bytes tell: a link of 10 Gb/s would have carried more of them in the time that it was full.
 */
function ranAt1G({ hist, longestClocks, bytes, saturatedClocks }: SecondSummary): boolean {
  const last = hist.findLastIndex((count) => count > 0);
  const isBeyond = last < BINS - 1 && longestClocks >= WINDOW_CLOCKS[0] * 2 ** last;
  return isBeyond || bytes < (saturatedClocks * TEN_GIG.bpc) / 2;
}

/**
 * Which of the rates that were told last a second was measured against: the fastest for one without
 * bursts, so that the link never seems fuller than it was.
 */
export function rateOf(second: SecondSummary, told: readonly Rate[]): Rate {
  const isSlow = ranAt1G(second);
  return told.reduce((one, other) => (other.bpc < one.bpc === isSlow ? other : one));
}
