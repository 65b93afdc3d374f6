/** What a second's gaps say about the sender's pace. */

import { SATURATED_GAP, type SecondSummary } from "../../../../core/shared/microburst.ts";
import { t } from "../../i18n.ts";

/** Bytes; below it a sender crowds the link. */
export const TIGHTEST_GAP = 5;

export interface GapWords {
  readonly line: string;
  readonly chip: string;
  readonly kind: "ok" | "bad" | null;
}

type Gaps = Pick<SecondSummary, "ifgMin" | "ifgMax" | "ifgShort">;

const bytes = (gap: number) => (gap >= SATURATED_GAP ? `≥ ${SATURATED_GAP}` : String(gap));

export function gapWords(
  p: "A" | "B",
  { ifgMin: min = null, ifgMax: max = 0, ifgShort: short = 0 }: Gaps,
): GapWords {
  if (min === null) {
    const line = t("no two frames back to back this second");
    return { line, chip: t("{p}: idle", { p }), kind: null };
  }
  const figures = { min: bytes(min), max: bytes(max), short };
  const line = t("smallest {min} B - largest {max} B - {short} at 12 B or less", figures);
  if (min >= TIGHTEST_GAP) return { line, chip: t(spacing(min, max), { p }), kind: "ok" };
  // the unit counts the gaps up to 12 bytes alone: of these, at least one is this tight
  const n = short === 1 ? "1" : "≥ 1";
  return { line, chip: t("{p}: {n} gap(s) under 5 B", { p, n }), kind: "bad" };
}

function spacing(min: number, max: number): string {
  const spread = max === 0 ? 1 : (max - min) / max;
  if (spread < 0.15) {
    // beyond its last count the unit tells no two gaps apart
    return max >= SATURATED_GAP ? "{p}: gaps too long to measure" : "{p}: evenly spaced";
  }
  return spread < 0.6 ? "{p}: unevenly spaced" : "{p}: frames arrive in bunches";
}
