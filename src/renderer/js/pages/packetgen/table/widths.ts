/**
 * The widths of the frame table's columns. Its rows are laid out one by one, and only those in sight:
 * that keeps every edit quick, but no row can ask the others how wide their texts are.
 */

import { t } from "../../../i18n.ts";
import type { GeneratorRow } from "../records.ts";
import type { Column } from "./columns.ts";

/** On both sides of a cell's content, as the style sheet has it. */
const PADDING = 14;
/** What a column's control takes. */
const CONTROLS: ReadonlyMap<string, number> = new Map([
  ["on", 16],
  ["port", 52],
  ["fcs", 34],
  ["gap", 86],
  ["sfd", 34],
  ["gapmax", 86],
]);

/** In letters; what is longer is cut. */
const LONGEST_HEADING = 22;

export const headingOf = ({ label, unit, modified }: Column): string =>
  `${t(label)}${unit ? ` (${unit})` : ""}${modified ? " ±" : ""}`;

const pen = document.createElement("canvas").getContext("2d");
let family: string | null = null;

function widthOf(text: string, look: string): number {
  if (!pen) return 0;
  family ??= getComputedStyle(document.body).fontFamily; // asked once: it lays out the page
  pen.font = `${look} ${family}`;
  return Math.ceil(pen.measureText(text).width);
}

/** The least width of a column in pixels. */
function leastWidth(column: Column, frames: readonly GeneratorRow[]): number {
  const { key, letters = 0 } = column;
  const letter = widthOf("0", "13px");
  const content = letter * (typeof letters === "number" ? letters : letters(frames));
  const heading = Math.min(widthOf(headingOf(column), "600 12px"), letter * LONGEST_HEADING);
  return PADDING + Math.max(CONTROLS.get(key) ?? content, heading);
}

/** The columns as grid tracks, and the width below which the table scrolls sideways. */
export function tracksOf(columns: readonly Column[], frames: readonly GeneratorRow[]) {
  const widths = columns.map((column) => leastWidth(column, frames));
  const tracks = columns.map(({ share }, place) =>
    share ? `minmax(${widths[place]}px, ${share}fr)` : `${widths[place]}px`,
  );
  return { tracks: tracks.join(" "), least: widths.reduce((sum, width) => sum + width, 0) };
}
