/** What a cell's menu was opened on, and the entries that change its rows. */

import type { MenuItem, ValueItem } from "../../../ui.ts";
import type { PacketGen } from "../parts.ts";
import type { GeneratorRow } from "../records.ts";
import { type Changes, setRows } from "../rows.ts";
import type { Column } from "../table/columns.ts";

export interface Target {
  readonly page: PacketGen;
  readonly column: Column;
  /** The row that the menu was opened on. */
  readonly place: number;
  readonly row: GeneratorRow;
  /** The rows that it sets. */
  readonly places: readonly number[];
  /** An entry's words, with the number of rows where there are several. */
  readonly many: (label: string) => string;
}

/** An entry that gives the rows other settings. */
export const setting = (
  { page: { state }, places, many }: Target,
  label: string,
  settings: (row: GeneratorRow, index: number) => Partial<GeneratorRow>,
): MenuItem => ({
  label: many(label),
  onPick: () => state.change(setRows(state.now, places, settings)),
});

/** A box whose text changes the rows, or says why it cannot. */
export const box = (
  { page: { state }, many }: Target,
  { label, ...look }: Pick<ValueItem, "label" | "value" | "width" | "placeholder" | "lines">,
  type: (text: string) => Changes | string,
): MenuItem => ({
  input: true,
  label: many(label),
  ...look,
  onEnter(text) {
    const typed = type(text);
    if (typeof typed === "string") return typed;
    state.change(typed);
    return null;
  },
});
