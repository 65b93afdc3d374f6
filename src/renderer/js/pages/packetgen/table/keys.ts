/** What the keyboard does in the frame table: all that the pointer can. */

import { chooseRow, pagesCovered } from "../../../ui.ts";
import { openCellMenu } from "../cellmenu.ts";
import type { PacketGen } from "../parts.ts";
import { deleteSelected, moveRow, selecting } from "../rows.ts";
import type { CellCursor, Grid } from "./cursor.ts";
import { placeOf } from "./line.ts";

export function takeKeys(page: PacketGen, grid: Grid, cursor: CellCursor): void {
  const { state } = page;
  const { holder, body, sight, columns } = grid;

  /** The row that the keys go on from; -1 for none. */
  const current = () =>
    [state.now.cursor, state.now.anchor].find((place) => place in state.now.frames) ?? -1;

  function goTo(to: number, { shiftKey, ctrlKey }: KeyboardEvent): void {
    const { frames, anchor } = state.now;
    if (ctrlKey) {
      state.change({ cursor: to });
    } else if (shiftKey && anchor >= 0) {
      const [first, last] = [Math.min(anchor, to), Math.max(anchor, to)];
      state.change({ sel: new Set([...frames.keys()].slice(first, last + 1)), cursor: to });
    } else {
      state.change({ ...selecting([to]), cursor: to });
    }
    sight.reveal(to);
  }

  /** One place up or down, as the pointer drags a row. */
  function shift(by: number): void {
    const from = current();
    const to = from + by;
    if (from < 0 || !(to in state.now.frames)) return;
    const { frames } = moveRow(state.now, from, by < 0 ? to : to + 1);
    state.change({ frames, ...selecting([to]), cursor: to });
  }

  function toggleRow(): void {
    const sel = new Set(state.now.sel);
    const place = Math.max(0, current());
    chooseRow(sel, [], null, place, { shiftKey: false, ctrlKey: true });
    state.change({ sel, anchor: place, cursor: place });
  }

  function openMenu(): void {
    const cell = cursor.reveal();
    const column = columns()[cursor.at];
    if (cell && column) openCellMenu(page, state.now.cursor, column, cell);
  }

  function sideways(by: number): void {
    cursor.aim(Math.max(0, Math.min(cursor.at + by, columns().length - 1)));
    cursor.reveal();
  }

  /** Whether the key meant something to the table. */
  function answer(event: KeyboardEvent): boolean {
    const { key, altKey, ctrlKey, metaKey } = event;
    if (state.now.frames.length === 0 || metaKey || pagesCovered()) return false;
    const to = sight.destination(key, current());
    if (altKey) {
      if (key === "ArrowUp" || key === "ArrowDown") shift(key === "ArrowUp" ? -1 : 1);
      else return false;
    } else if (to !== null) {
      goTo(to, event);
    } else if (key === " ") {
      toggleRow();
    } else if (ctrlKey) {
      return false;
    } else if (key === "ArrowLeft" || key === "ArrowRight") {
      sideways(key === "ArrowLeft" ? -1 : 1);
    } else if (key === "Enter") {
      openMenu();
    } else if (key === "Delete") {
      state.change(deleteSelected(state.now));
    } else {
      return false;
    }
    return true;
  }

  holder.addEventListener("keydown", (event) => {
    if (event.target === holder && answer(event)) event.preventDefault();
  });
  holder.addEventListener("contextmenu", (event) => {
    if (event.target !== holder || event.button === 2) return; // not the menu key
    event.preventDefault();
    openMenu();
  });

  // in a column of boxes, up and down go from box to box
  body.addEventListener("keydown", (event) => {
    const { target, key } = event;
    const by = key === "ArrowUp" ? -1 : key === "ArrowDown" ? 1 : 0;
    const cell = target instanceof Element && target.matches(".gap") && target.closest("td");
    if (!cell || by === 0) return;
    event.preventDefault(); // it would move the caret in the next box
    const next = placeOf(cell.closest("tr") as Element) + by;
    const { frames } = state.now;
    if (!(next in frames)) return;
    sight.show(frames.length, next);
    const box = sight.lines.get(next)?.root.cells[cell.cellIndex]?.querySelector("input");
    box?.focus({ preventScroll: true });
    box?.select();
  });
}
