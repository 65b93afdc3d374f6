/**
 * The widths of the frame table's columns. Its rows are laid out one by one, and only those in sight:
 * that keeps every edit quick, but no row can ask the others how wide their texts are.
 */

import { ROUTE_PER_FRAME } from "../../../../../core/shared/generatorframe.ts";
import { t } from "../../../i18n.ts";
import { withAside } from "../../../phrases.ts";
import { FIXED_GAP, type PacketGenState } from "../records.ts";
import type { Column } from "./columns.ts";

/** On both sides of a cell's content, as the style sheet has it. */
const PADDING = 14;
/** What the unit makes of an address or a port from lap to lap, in letters. */
const LAP = 6;

type Shared = Pick<PacketGenState, "frames" | "route" | "gapMode">;

/** What a column's control takes; 0 for a column that shows texts. */
function controlWidth(key: string, { route, gapMode }: Shared): number {
  switch (key) {
    case "on":
      return 16;
    case "port":
      return route === ROUTE_PER_FRAME ? 52 : 0;
    case "fcs":
    case "sfd":
      return 34;
    case "gap":
    case "gapmax":
      return gapMode === FIXED_GAP ? 0 : 86;
    default:
      return 0;
  }
}

/** The most letters that a column shows, as far as they must have room. */
function lettersOf({ letters = 0, modified, text }: Column, { frames }: Shared): number {
  if (!modified || !text) return letters;
  const shown = frames.map((row, at) => text(row, at).length + (row[modified.mode] > 0 ? LAP : 0));
  return Math.max(letters, ...shown);
}

/** In letters; what is longer is cut. */
const LONGEST_HEADING = 22;

export const headingOf = ({ label, unit, modified }: Column): string =>
  (unit ? withAside(t(label), unit) : t(label)) + (modified ? " ±" : "");

const pen = document.createElement("canvas").getContext("2d");
let family: string | null = null;

function widthOf(text: string, look: string): number {
  if (!pen) return 0;
  family ??= getComputedStyle(document.body).fontFamily; // asked once: it lays out the page
  pen.font = `${look} ${family}`;
  return pen.measureText(text).width;
}

/** The least width of a column in pixels. */
function leastWidth(column: Column, now: Shared): number {
  const letter = widthOf("0", "13px");
  const heading = Math.min(widthOf(headingOf(column), "600 12px"), letter * LONGEST_HEADING);
  const content = controlWidth(column.key, now) || letter * lettersOf(column, now);
  return PADDING + Math.ceil(Math.max(content, heading));
}

/** The columns as grid tracks, and the width below which the table scrolls sideways. */
export function tracksOf(columns: readonly Column[], now: Shared) {
  const widths = columns.map((column) => leastWidth(column, now));
  const tracks = columns.map(({ share }, place) =>
    share ? `minmax(${widths[place]}px, ${share}fr)` : `${widths[place]}px`,
  );
  return { tracks: tracks.join(" "), least: widths.reduce((sum, width) => sum + width, 0) };
}
