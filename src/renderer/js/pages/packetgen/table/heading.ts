/** A heading of the frame table: dragged elsewhere, removed, and what fields are dropped on. */

import {
  DEFAULT_COLUMNS,
  FIELD_DRAG,
  fieldColumn,
  PINNED,
  pathOf,
  placeColumn,
} from "../../../fieldcols.ts";
import { t } from "../../../i18n.ts";
import { contextMenu, el } from "../../../ui.ts";
import type { PacketGen } from "../parts.ts";
import type { Column } from "./columns.ts";
import { headingOf } from "./widths.ts";

/** What a drag carries, if it is no field of PACKET VIEW: a column's key. */
const COLUMN = "application/x-pg-col";

const DRAG_TIP = "Drag to move the column; drag a field from PACKET VIEW here to add one";
const MODIFIER_TIP =
  "Hardware modifier: right-click a cell for Increment, Decrement or Random - the Kelvane changes the value on each lap, at wire speed, and rewrites the checksums";

/** The column that a drag brings; null when it brings none. */
function columnIn({ dataTransfer }: DragEvent): string | null {
  const key = dataTransfer?.getData(COLUMN);
  if (key) return key;
  try {
    const { path } = JSON.parse(dataTransfer?.getData(FIELD_DRAG) ?? "");
    return typeof path === "string" && path !== "" ? fieldColumn(path) : null;
  } catch {
    return null;
  }
}

const bringsOne = ({ dataTransfer }: DragEvent) =>
  !!dataTransfer?.types.some((type) => type === COLUMN || type === FIELD_DRAG);

/**
 * Keeps the rows where they are while a column is over the headings: at the edge of what scrolls, the
 * browser takes a drag for the wish to scroll.
 */
export function holdRows(headings: HTMLElement, scroller: HTMLElement): void {
  let top = 0;
  /** How many of the headings and their parts the drag has come to, less those that it left. */
  let over = 0;
  headings.addEventListener("dragenter", () => {
    if (over === 0) top = scroller.scrollTop;
    over += 1;
  });
  headings.addEventListener("dragleave", () => {
    over -= 1;
  });
  for (const type of ["dragover", "drop"] as const) {
    headings.addEventListener(type, (event) => {
      if (bringsOne(event)) scroller.scrollTop = top;
      if (type === "drop") over = 0;
    });
  }
}

export function createHeading(
  { state }: Pick<PacketGen, "state">,
  column: Column,
): HTMLTableCellElement {
  const { key, align, modified } = column;
  const isField = pathOf(key) !== null;
  const isPinned = PINNED.includes(key);
  const isDefault = DEFAULT_COLUMNS.includes(key);
  const tips = [isField && column.label, modified && t(MODIFIER_TIP), !isPinned && t(DRAG_TIP)];

  const place = (moved: string, before: number) =>
    state.change({ columns: placeColumn(state.now.columns, moved, before) });
  const remove = () => state.change({ columns: state.now.columns.filter((each) => each !== key) });

  /** Before which column a drop at this point puts another one: the last one where this is pinned. */
  function landing(x: number): number {
    const at = state.now.columns.indexOf(key);
    const { left, width } = heading.getBoundingClientRect();
    return at < 0 ? state.now.columns.length : at + (x < left + width / 2 ? 0 : 1);
  }

  function mark(before: number | null): void {
    const at = state.now.columns.indexOf(key);
    heading.classList.toggle("drop-left", before !== null && (at < 0 || before === at));
    heading.classList.toggle("drop-right", before !== null && at >= 0 && before > at);
  }

  function openMenu(x: number, y: number): void {
    const removable = !isPinned && !isDefault;
    contextMenu(
      [
        removable && { label: "Remove column", onPick: remove },
        { label: "Default columns", onPick: () => state.change({ columns: DEFAULT_COLUMNS }) },
      ].filter((item) => item !== false),
      x,
      y,
    );
  }

  function onKey(event: KeyboardEvent): void {
    const by = event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0;
    const at = state.now.columns.indexOf(key);
    if (event.key === "Enter" || event.key === " ") {
      const { left, bottom } = heading.getBoundingClientRect();
      openMenu(left, bottom);
    } else if (by !== 0 && !event.altKey) {
      const next = by < 0 ? heading.previousElementSibling : heading.nextElementSibling;
      if (next instanceof HTMLElement) next.focus();
    } else if (by !== 0 && at >= 0) {
      place(key, Math.max(0, by < 0 ? at - 1 : at + 2));
    } else {
      return;
    }
    event.preventDefault();
  }

  const heading = el(
    "th",
    {
      class: align,
      role: "columnheader",
      draggable: isPinned ? null : "true",
      title: tips.filter(Boolean).join("\n"),
      tabindex: -1,
      ondragstart: ({ dataTransfer }) => {
        dataTransfer?.setData(COLUMN, key);
        if (dataTransfer) dataTransfer.effectAllowed = "move";
      },
      ondragover: (event) => {
        if (!bringsOne(event)) return;
        event.preventDefault();
        mark(landing(event.clientX));
      },
      ondragleave: () => mark(null),
      ondrop: (event) => {
        mark(null);
        const brought = columnIn(event);
        if (brought === null) return;
        event.preventDefault();
        place(brought, landing(event.clientX));
      },
      oncontextmenu: (event) => {
        event.preventDefault();
        openMenu(event.clientX, event.clientY);
      },
      onkeydown: onKey,
    },
    headingOf(column),
    isField &&
      el(
        "button",
        {
          type: "button",
          class: "remove-column",
          title: "Remove column",
          tabindex: -1,
          onclick: remove,
        },
        "×",
      ),
  );
  return heading;
}
