/** A row of the frame table on the screen. */

import { el } from "../../../ui.ts";
import type { PacketGen } from "../parts.ts";
import type { GeneratorRow, PacketGenState } from "../records.ts";
import { setRows } from "../rows.ts";
import { type Change, createCell } from "./cells.ts";
import type { Column } from "./columns.ts";

export interface Line {
  readonly root: HTMLTableRowElement;
  readonly cells: readonly HTMLTableCellElement[];
  /** What was drawn last. */
  readonly row: GeneratorRow | null;
  draw(row: GeneratorRow, now: PacketGenState): void;
}

/** The line of a place in the list, whatever row comes to stand there. */
export function createLine(
  { state }: Pick<PacketGen, "state">,
  columns: readonly Column[],
  place: number,
): Line {
  const change: Change = (settings) =>
    state.change(setRows(state.now, [place], () => settings(state.now, place)));
  const cells = columns.map((column) => createCell(column, place, change));
  const roots = cells.map(({ root }) => root);
  const root = el(
    "tr",
    { draggable: "true", role: "row", "aria-rowindex": place + 2 }, // the headings are the first
    roots,
  );
  let drawn: GeneratorRow | null = null;
  return {
    root,
    cells: roots,
    get row() {
      return drawn;
    },
    draw(row, now) {
      drawn = row;
      root.classList.toggle("off", !row.enabled);
      for (const cell of cells) cell.draw(row, now);
    },
  };
}
