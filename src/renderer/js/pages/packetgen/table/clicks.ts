/** What the pointer does in the frame table: it selects rows and opens their menus. */

import { CONTROLS } from "../../../ui/controls.ts";
import { chooseRow } from "../../../ui.ts";
import { openCellMenu } from "../cellmenu.ts";
import type { PacketGen } from "../parts.ts";
import type { Selection } from "../records.ts";
import type { CellCursor, Grid } from "./cursor.ts";
import { placeOf } from "./line.ts";

export function takeClicks(
  page: PacketGen,
  { holder, body, columns }: Grid,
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

  body.addEventListener("click", (event) => {
    const { ctrlKey, shiftKey, detail } = event;
    const found = hit(event);
    if (!found || onControl(event)) return;
    if (detail > 1 && !ctrlKey && !shiftKey) return; // the other half of a double click
    holder.focus({ preventScroll: true });
    cursor.aim(found.cell.cellIndex);
    before = state.now;
    const { frames, anchor } = state.now;
    const sel = new Set(state.now.sel);
    const from = chooseRow(sel, [...frames.keys()], anchor < 0 ? null : anchor, found.place, event);
    state.change({ sel, anchor: from, cursor: found.place });
  });

  body.addEventListener("dblclick", (event) => {
    const found = hit(event);
    if (!found || onControl(event) || event.ctrlKey || event.shiftKey) return;
    // for all rows that were selected when it began
    if (before.sel.has(found.place)) state.change({ sel: before.sel, anchor: before.anchor });
    openCellMenu(page, found.place, found.column, found.cell);
  });

  body.addEventListener("contextmenu", (event) => {
    const found = hit(event);
    if (!found) return;
    event.preventDefault();
    openCellMenu(page, found.place, found.column, event);
  });
}
