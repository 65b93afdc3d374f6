/**
 * What is done to whole rows: put in, taken out, moved, selected. Each answers what changes on the
 * page; a text says why nothing does, ready to be shown.
 */

import { BRAM_BYTES, MAX_FRAMES } from "../../../../core/shared/generatorframe.ts";
import { t } from "../../i18n.ts";
import { moved } from "../../ui/reorder.ts";
import {
  CAPTURE_DELTAS,
  type GeneratorRow,
  NO_SELECTION,
  type PacketGenState,
  type Selection,
} from "./records.ts";
import { frameBytes } from "./timing.ts";

export type Changes = Partial<PacketGenState>;

/** The selected places, in the order of the list. */
export const selectedPlaces = ({ sel }: Pick<Selection, "sel">): readonly number[] =>
  [...sel].sort((a, b) => a - b);

/** Selects these rows alone; the next Shift range starts from the first of them. */
export const selecting = (places: readonly number[]): Pick<Selection, "sel" | "anchor"> => ({
  sel: new Set(places),
  anchor: places[0] ?? -1,
});

/** Gives each of these rows other settings; `index` counts them. */
export function setRows(
  { frames }: Pick<PacketGenState, "frames">,
  places: readonly number[],
  settings: (row: GeneratorRow, index: number) => Partial<GeneratorRow>,
): { readonly frames: readonly GeneratorRow[] } {
  const set = [...frames];
  for (const [index, place] of places.entries()) {
    const row = frames[place];
    if (row) set[place] = { ...row, ...settings(row, index) };
  }
  return { frames: set };
}

/** Why the generator has no room for the rows of a list that are sent; null when it has. */
export function overflowOf(frames: readonly GeneratorRow[]): string | null {
  const [b, max] = [frameBytes(frames), BRAM_BYTES];
  return b > max
    ? t("The table would take {b} bytes of the {max} the generator holds", { b, max })
    : null;
}

/** The rows with the spacing of their time stamps, the first at the stamp of the row before it. */
export function stampedAfter(
  before: GeneratorRow | undefined,
  rows: readonly GeneratorRow[],
): readonly GeneratorRow[] {
  const shift = (before?.tsNs ?? 0n) - (rows[0]?.tsNs ?? 0n);
  return rows.map((row) => {
    const tsNs = row.tsNs + shift;
    return { ...row, tsNs: tsNs > 0n ? tsNs : 0n };
  });
}

/**
 * Puts rows in behind the selected ones, or at the end, and selects them. One with a gap of its own
 * takes the list out of its fixed gap, as a gap does that is typed.
 */
export function insertRows(now: PacketGenState, rows: readonly GeneratorRow[]): Changes | string {
  if (now.frames.length + rows.length > MAX_FRAMES) {
    return t("The table holds {n} frames at most", { n: MAX_FRAMES });
  }
  const at = now.sel.size > 0 ? Math.max(...now.sel) + 1 : now.frames.length;
  const added = stampedAfter(now.frames[at - 1], rows);
  const gapMode = rows.some(({ gapWords }) => gapWords > 0) ? CAPTURE_DELTAS : now.gapMode;
  const frames = now.frames.toSpliced(at, 0, ...added);
  const places = added.map((_, place) => at + place);
  const cursor = at + added.length - 1;
  const named = now.frames.length === 0 ? { fileLabel: "" } : {}; // it said that there are none
  return overflowOf(frames) ?? { frames, ...selecting(places), cursor, gapMode, ...named };
}

/** The row behind the deleted ones is selected next, so that the Delete key goes on down the list. */
export function deleteSelected({ frames, sel }: PacketGenState): Changes {
  if (sel.size === 0) return {};
  const left = frames.filter((_, place) => !sel.has(place));
  if (left.length === 0) return { frames: left, ...NO_SELECTION, fileLabel: "" };
  const next = Math.min(...sel, left.length - 1);
  return { frames: left, ...selecting([next]), cursor: next };
}

/** The order of the list is the order on the wire. */
export const moveRow = (now: PacketGenState, from: number, before: number): Changes => ({
  frames: moved(now.frames, from, before),
  ...NO_SELECTION,
});
