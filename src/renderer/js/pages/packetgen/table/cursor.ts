/** The marks on the frame table: which rows are selected, and which cell the keyboard is on. */

import type { LinesInSight } from "../../../ui/linesinsight.ts";
import type { PacketGen } from "../parts.ts";
import type { Column } from "./columns.ts";
import { type Line, placeOf } from "./line.ts";

/** The table as its marks, its clicks and its keys need it. */
export interface Grid {
  /** Scrolls, and has the focus while the keyboard is on the rows. */
  readonly holder: HTMLElement;
  readonly headings: HTMLTableRowElement;
  readonly body: HTMLTableSectionElement;
  readonly sight: LinesInSight<Line>;
  columns(): readonly Column[];
}

export interface CellCursor {
  /** The place of the column that the keyboard is on. */
  readonly at: number;
  /** Puts the keyboard into another column. */
  aim(at: number): void;
  /** The cell that the keyboard is on, scrolled into sight; null while it is on no row. */
  reveal(): HTMLElement | null;
  mark(place: number, line: HTMLTableRowElement): void;
  draw(): void;
}

let cursors = 0;

export function createCursor({ state }: Pick<PacketGen, "state">, grid: Grid): CellCursor {
  const { holder, headings, body, sight, columns } = grid;
  const id = `frame-cell-${++cursors}`;
  let key = "src";
  /** The row whose controls Tab stops at: those of 255 would be a long way through the page. */
  let stop = 0;
  let last = -1;

  const place = () =>
    Math.max(
      0,
      columns().findIndex((column) => column.key === key),
    );

  function mark(row: number, line: HTMLTableRowElement): void {
    const { sel, cursor } = state.now;
    line.classList.toggle("sel", sel.has(row));
    line.ariaSelected = String(sel.has(row));
    for (const [at, cell] of [...line.cells].entries()) {
      const isAt = row === cursor && at === place();
      cell.classList.toggle("at", isAt);
      if (isAt) cell.id = id;
      else cell.removeAttribute("id");
    }
    for (const control of line.querySelectorAll<HTMLElement>("input, select")) {
      control.tabIndex = row === stop ? 0 : -1;
    }
  }

  function draw(): void {
    const { cursor } = state.now;
    if (cursor !== last) stop = Math.max(0, cursor);
    last = cursor;
    for (const [row, { root }] of sight.lines) mark(row, root);
    for (const [at, heading] of [...headings.cells].entries()) {
      heading.tabIndex = at === place() ? 0 : -1;
    }
    holder.setAttribute("aria-activedescendant", cursor < 0 ? "" : id);
  }

  body.addEventListener("focusin", ({ target }) => {
    const line = target instanceof Element ? target.closest("tr") : null;
    if (!line) return;
    stop = placeOf(line);
    draw();
  });

  return {
    get at() {
      return place();
    },
    aim(at) {
      key = columns()[at]?.key ?? key;
      draw();
    },
    reveal() {
      const { cursor, frames } = state.now;
      if (cursor < 0) return null;
      sight.show(frames.length, cursor);
      const cell = sight.lines.get(cursor)?.root.cells[place()] ?? null;
      cell?.scrollIntoView({ block: "nearest", inline: "nearest" });
      return cell;
    },
    mark,
    draw,
  };
}
