/**
 * Finds out at which speed a port ran in a finished second. The unit tells of a second up to two
 * seconds late, and the port may have changed its speed by then.
 */

import { WINDOW_CLOCKS } from "../../../../core/shared/detectorclock.ts";
import type { SecondSummary, SenderRow } from "../../../../core/shared/microburst.ts";
import { BINS, type WindowScale } from "./detector.ts";

/** The speed of a link, as a detector measures against it. */
export interface Rate {
  /** Bytes that a full link carries in a clock. */
  readonly bpc: number;
  readonly winScale: WindowScale;
}

export const TEN_GIG: Rate = { bpc: 8, winScale: 1 };
export const ONE_GIG: Rate = { bpc: 0.8, winScale: 8 };

/** In the time that the link was full, 10 Gb/s would have carried more than these bytes. */
const filled1G = (bytes: number, fullClocks: number) => bytes < (fullClocks * TEN_GIG.bpc) / 2;

/**
 * At 1 Gb/s the bins hold bursts that are eight times longer, so the longest one mostly lasted longer
 * than its bin allows at 10 Gb/s. Where it did not, or is in the last bin, which has no end, the
 * bytes tell.
 */
function ranAt1G({ hist, longestClocks, bytes, saturatedClocks }: SecondSummary): boolean {
  const last = hist.findLastIndex((count) => count > 0);
  const isBeyond = last < BINS - 1 && longestClocks >= WINDOW_CLOCKS[0] * 2 ** last;
  return isBeyond || filled1G(bytes, saturatedClocks);
}

/**
 * Chooses from the rates that were told last. What does not show that it was slow gets the fastest,
 * since a slower one could make the link seem fuller than it was.
 */
const likeliest = (isSlow: boolean, told: readonly Rate[]): Rate =>
  told.reduce((one, other) => (other.bpc < one.bpc === isSlow ? other : one));

/** The rate that the second was measured against. */
export const rateOf = (second: SecondSummary, told: readonly Rate[]): Rate =>
  likeliest(ranAt1G(second), told);

/**
 * The link that carried a sender's bursts of one second. Measured against 1 Gb/s by choice, those of
 * 10 Gb/s fill it as well, and show nothing.
 */
export const linkOf = (
  { bytesSum, satSum }: SenderRow,
  told: readonly Rate[],
  isForced: boolean,
): Rate => likeliest(!isForced && filled1G(bytesSum, satSum), told);
