/** What the pointer does in the frame table: it selects rows and opens their menus. */

import { CONTROLS } from "../../../ui/controls.ts";
import { chooseRow, isAdding } from "../../../ui.ts";
import { openCellMenu } from "../cellmenu.ts";
import type { PacketGen } from "../parts.ts";
import type { Selection } from "../records.ts";
import type { CellCursor, Grid } from "./cursor.ts";
import { placeOf } from "./line.ts";

export function takeClicks(
  page: PacketGen,
  { holder, body, sight, columns }: Grid,
  cursor: CellCursor,
): void {
  const { state } = page;
  /** What was selected before a click, which may be the first half of a double click. */
  let before: Selection = state.now;

  /** The cell that an event came from. */
  function hit({ target }: Event) {
    const cell = target instanceof Element ? target.closest("td") : null;
    const column = cell && columns()[cell.cellIndex];
    const line = cell?.parentElement;
    return column && line ? { cell, column, place: placeOf(line) } : null;
  }

  const onControl = ({ target }: Event) => target instanceof Element && target.closest(CONTROLS);

  let gesture = new AbortController();

  /**
   * Takes what follows a first click, wherever it lands: PACKET VIEW opens with the selection, and the
   * cell may have moved away from under the pointer.
   */
  function awaitSecondClick({ cell, column, place }: NonNullable<ReturnType<typeof hit>>): void {
    gesture.abort();
    gesture = new AbortController();
    const take = (event: MouseEvent) => {
      if (event.detail !== 2) return gesture.abort();
      event.preventDefault();
      event.stopImmediatePropagation();
      if (event.type !== "dblclick") return;
      gesture.abort();
      // for all rows that were selected when it began
      if (before.sel.has(place)) state.change({ sel: before.sel, anchor: before.anchor });
      // once the cards have shared their height: the menu stands by its cell, and a scroll closes it
      requestAnimationFrame(() => requestAnimationFrame(open));
    };
    const open = () => {
      const there = sight.lines.get(place)?.root.cells[cell.cellIndex];
      if (there) openCellMenu(page, place, column, there);
    };
    for (const type of ["mousedown", "click", "dblclick"] as const)
      addEventListener(type, take, { capture: true, signal: gesture.signal });
  }

  body.addEventListener("click", (event) => {
    const plain = !isAdding(event) && !event.shiftKey;
    const found = hit(event);
    if (!found || onControl(event)) return;
    if (event.detail > 1 && plain) return; // the other half of a double click
    holder.focus({ preventScroll: true });
    cursor.aim(found.cell.cellIndex);
    before = state.now;
    const { frames, anchor } = state.now;
    const sel = new Set(state.now.sel);
    const from = chooseRow(sel, [...frames.keys()], anchor < 0 ? null : anchor, found.place, event);
    state.change({ sel, anchor: from, cursor: found.place });
    if (plain) awaitSecondClick(found);
  });

  // the first click of this one has ended the editing of a box, and selected nothing
  body.addEventListener("dblclick", (event) => {
    const found = hit(event);
    if (!found || onControl(event) || isAdding(event) || event.shiftKey) return;
    openCellMenu(page, found.place, found.column, found.cell);
  });

  body.addEventListener("contextmenu", (event) => {
    const found = hit(event);
    if (!found) return;
    event.preventDefault();
    openCellMenu(page, found.place, found.column, event);
  });
}
