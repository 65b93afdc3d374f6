/** What the keyboard does in the frame table: all that the pointer can. */

import { chooseRow, pagesCovered } from "../../../ui.ts";
import { openCellMenu } from "../cellmenu.ts";
import type { PacketGen } from "../parts.ts";
import { deleteSelected, moveRow, selecting } from "../rows.ts";
import type { CellCursor, Grid } from "./cursor.ts";

export function takeKeys(page: PacketGen, grid: Grid, cursor: CellCursor): void {
  const { state } = page;
  const { holder, headings, body, columns } = grid;

  /** The row that the keys go on from; -1 for none. */
  const current = () =>
    [state.now.cursor, state.now.anchor].find((place) => place in state.now.frames) ?? -1;

  /** Rows from one picture of the table to the next. */
  function pageful(): number {
    const height = body.rows[0]?.offsetHeight || 1;
    return Math.max(1, Math.floor((holder.clientHeight - headings.offsetHeight) / height) - 1);
  }

  const STEPS: Readonly<Record<string, () => number>> = {
    ArrowDown: () => 1,
    ArrowUp: () => -1,
    PageDown: pageful,
    PageUp: () => -pageful(),
    Home: () => Number.NEGATIVE_INFINITY,
    End: () => Number.POSITIVE_INFINITY,
  };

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
    body.rows[to]?.scrollIntoView({ block: "nearest" });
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
    const column = columns()[cursor.at];
    if (cursor.cell && column) openCellMenu(page, state.now.cursor, column, cursor.cell);
  }

  function sideways(by: number): void {
    cursor.aim(Math.max(0, Math.min(cursor.at + by, columns().length - 1)));
    cursor.cell?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  /** Whether the key meant something to the table. */
  function answer(event: KeyboardEvent): boolean {
    const { key, altKey, ctrlKey, metaKey } = event;
    const { frames } = state.now;
    if (frames.length === 0 || metaKey || pagesCovered()) return false;
    const step = STEPS[key];
    if (altKey) {
      if (key === "ArrowUp" || key === "ArrowDown") shift(key === "ArrowUp" ? -1 : 1);
      else return false;
    } else if (step) {
      goTo(Math.max(0, Math.min(current() + step(), frames.length - 1)), event);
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
  body.addEventListener("keydown", ({ target, key }) => {
    if (!(target instanceof HTMLInputElement) || !target.matches(".gap")) return;
    const cell = target.closest("td");
    const line = cell?.parentElement;
    const next =
      key === "ArrowUp"
        ? line?.previousElementSibling
        : key === "ArrowDown"
          ? line?.nextElementSibling
          : null;
    const box = next?.children[cell?.cellIndex ?? 0]?.querySelector("input");
    box?.focus();
    box?.select();
  });
}
