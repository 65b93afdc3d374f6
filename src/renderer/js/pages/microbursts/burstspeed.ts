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
export const ONE_GIG: Rate = { bpc: 0.8, winScale: 8 };

/**
 * Null for a second without bursts. At 10 Gb/s the longest burst ended within the last bin that counted
 * any; at 1 Gb/s the bins are longer, and it lasted beyond that. In the first and in the last bin a
 * burst may have lasted as long at either speed: there the bytes tell that came while the link was full.
 */
export function speedOf(second: SecondSummary): Rate | null {
  const { hist, longestClocks, bytes, saturatedClocks } = second;
  const last = hist.findLastIndex((count) => count > 0);
  if (last < 0) return null;
  const isSlow =
    last === 0 || last === BINS - 1
      ? bytes < (saturatedClocks * TEN_GIG.bpc) / 2
      : longestClocks >= WINDOW_CLOCKS[0] * 2 ** last;
  return isSlow ? ONE_GIG : TEN_GIG;
}
