/** A row of the frame table on the screen. */

import { el } from "../../../ui.ts";
import type { PacketGen } from "../parts.ts";
import type { PacketGenState } from "../records.ts";
import { setRows } from "../rows.ts";
import { type Change, createCell } from "./cells.ts";
import type { Column } from "./columns.ts";

export interface Line {
  readonly root: HTMLTableRowElement;
  /** Writes what is different; `all` when more than the row itself changed. */
  draw(now: PacketGenState, all: boolean): void;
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
  const root = el(
    "tr",
    { draggable: "true", role: "row", "aria-rowindex": place + 2 }, // the headings are the first
    cells.map((cell) => cell.root),
  );
  let drawn: unknown;
  return {
    root,
    draw(now, all) {
      const row = now.frames[place];
      if (!row || (row === drawn && !all)) return;
      drawn = row;
      root.classList.toggle("off", !row.enabled);
      for (const cell of cells) cell.draw(row, now);
    },
  };
}

/** The place of a row that is drawn. */
export const placeOf = (line: Element): number => Number(line.getAttribute("aria-rowindex")) - 2;
