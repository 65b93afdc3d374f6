/**
 * The widths of the frame table's columns. Its rows are laid out one by one, and only those in sight:
 * that keeps every edit quick, but no row can ask the others how wide their texts are.
 */

import { t } from "../../../i18n.ts";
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

export const headingOf = ({ label, unit, modified }: Column): string =>
  `${t(label)}${unit ? ` (${unit})` : ""}${modified ? " ±" : ""}`;

const pen = document.createElement("canvas").getContext("2d");

function widthOf(text: string, look: string): number {
  if (!pen) return 0;
  pen.font = `${look} ${getComputedStyle(document.body).fontFamily}`;
  return Math.ceil(pen.measureText(text).width);
}

/** The least width of a column in pixels, given the longest of its texts. */
function leastWidth(column: Column, longest: string): number {
  const { key, least = 0, most = Number.POSITIVE_INFINITY } = column;
  const digit = widthOf("0", "13px");
  const heading = widthOf(headingOf(column), "600 12px");
  const content = CONTROLS.get(key) ?? Math.max(widthOf(longest, "13px"), least * digit);
  return PADDING + Math.min(Math.max(heading, content), most * digit);
}

/** The columns as grid tracks, and the width below which the table scrolls sideways. */
export function tracksOf(columns: readonly Column[], longest: readonly string[]) {
  const widths = columns.map((column, place) => leastWidth(column, longest[place] ?? ""));
  const tracks = columns.map(({ share }, place) =>
    share ? `minmax(${widths[place]}px, ${share}fr)` : `${widths[place]}px`,
  );
  return { tracks: tracks.join(" "), least: widths.reduce((sum, width) => sum + width, 0) };
}
