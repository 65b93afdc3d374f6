/** The menu of a cell: it sets its row, or every selected row when its own is one of them. */

import { t } from "../../i18n.ts";
import { contextMenu } from "../../ui.ts";
import { rowItems, selectItems } from "./cellmenu/rows.ts";
import { columnItems, stepItems } from "./cellmenu/settings.ts";
import type { Target } from "./cellmenu/target.ts";
import type { PacketGen } from "./parts.ts";
import { selectedPlaces } from "./rows.ts";
import type { Column } from "./table/columns.ts";

/** Opens at the pointer, or under the cell. */
export function openCellMenu(
  page: PacketGen,
  place: number,
  column: Column,
  at: HTMLElement | Pick<MouseEvent, "clientX" | "clientY">,
): void {
  const row = page.state.now.frames[place];
  if (!row) return;
  const places = page.state.now.sel.has(place) ? selectedPlaces(page.state.now) : [place];
  const n = places.length;
  const many = (label: string) => `${t(label)}${n > 1 ? ` - ${t("{n} rows", { n })}` : ""}`;
  const target: Target = { page, column, place, row, places, many };
  const sections = [columnItems(target), stepItems(target), selectItems(target), rowItems(target)];
  const items = sections.filter(({ length }) => length > 0).flatMap((items) => [null, ...items]);
  if (at instanceof HTMLElement) {
    const { left, bottom } = at.getBoundingClientRect();
    contextMenu(items.slice(1), left + 4, bottom);
  } else {
    contextMenu(items.slice(1), at.clientX, at.clientY);
  }
}
