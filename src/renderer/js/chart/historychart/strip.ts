/** Which seconds of the history were captured: a strip under the time axis. */

import { t } from "../../i18n.ts";
import { ageToU, BAND_HI } from "../agechart/axis.ts";
import type { HistoryChart } from "../historychart.ts";
import type { Place } from "../surface.ts";
import { STRIP_DROPS } from "./model.ts";
import type { Row } from "./readout.ts";

export const STRIP_H = 20;
export const STRIP_ALPHA = 0.3;

/** From `x1` to `x2`, and the state of the run it stands for. */
interface Piece {
  readonly x1: number;
  x2: number;
  readonly s: number;
}

export interface StripTip {
  readonly rows: readonly Row[];
  readonly here: string;
}

/** However short a run was, it is seen, and lost frames are never under what was captured well. */
const LEAST = { run: 1, drops: 2 };
/** Runs of one colour that lie closer are one piece: a night has thousands, most of no width. */
const APART = 1;

/** In the order of painting. Empty without a strip, and while nothing was captured. */
export function stripPieces(chart: HistoryChart): readonly Piece[] {
  const { x, w } = chart.plotRect();
  const { rebuildNow } = chart;
  const xAt = (instant: number) => chart.xOf(ageToU(Math.max(0, rebuildNow - instant)));
  const pieces: Piece[] = [];
  const newest = new Map<number, Piece>();
  for (const { from, to, s } of runsOf(chart)) {
    if (to < rebuildNow - BAND_HI[3]) continue;
    const x1 = Math.max(x, xAt(from));
    const x2 = Math.min(x + w, xAt(to));
    if (x1 > x + w || x2 < x) continue;
    const width = Math.max(x2 - x1, s === STRIP_DROPS ? LEAST.drops : LEAST.run);
    const left = Math.min(x1, x + w - width);
    const last = newest.get(s);
    if (last && left - last.x2 < APART) {
      last.x2 = Math.max(last.x2, left + width);
      continue;
    }
    const piece = { x1: left, x2: left + width, s };
    newest.set(s, piece);
    pieces.push(piece);
  }
  const isDrops = ({ s }: Piece) => Number(s === STRIP_DROPS);
  return pieces.sort((a, b) => isDrops(a) - isDrops(b));
}

function runsOf({ strip }: HistoryChart) {
  try {
    return strip?.() ?? [];
  } catch (error) {
    console.warn("[chart] the capture strip has no runs:", error);
    return [];
  }
}

/** What was recorded at a place across the plot. */
export function recordedAt(pieces: readonly Piece[], x: number): "no" | "yes" | "lossy" {
  const piece = pieces.findLast(({ x1, x2 }) => x >= x1 - 1 && x <= x2 + 1);
  if (!piece) return "no";
  return piece.s === STRIP_DROPS ? "lossy" : "yes";
}

/** The strip explained, while the pointer is over it. */
export function stripTip(chart: HistoryChart, pointer: Place): StripTip | null {
  const { x, y, w, h } = chart.plotRect();
  const below = pointer.y - (y + h);
  const over = below > 0 && below <= STRIP_H + 2 && pointer.x >= x && pointer.x <= x + w;
  if (!chart.strip || !over) return null;
  const { ok, warn, grid, axis } = chart.theme;
  const here = {
    no: "Here: not recorded",
    yes: "Here: recorded",
    lossy: "Here: recorded, frames lost",
  }[recordedAt(stripPieces(chart), pointer.x)];
  return {
    rows: [
      { color: ok, alpha: STRIP_ALPHA, name: t("green"), text: t("recorded") },
      { color: warn, alpha: STRIP_ALPHA, name: t("yellow"), text: t("recorded, frames lost") },
      { color: grid || axis, name: t("none"), text: t("not recorded, or file deleted") },
    ],
    here: t(here),
  };
}
