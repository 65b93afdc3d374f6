/** The marks on the frame table: which rows are selected, and which cell the keyboard is on. */

import type { PacketGen } from "../parts.ts";
import type { Column } from "./columns.ts";

/** The table as its marks, its clicks and its keys need it. */
export interface Grid {
  /** Scrolls, and has the focus while the keyboard is on the rows. */
  readonly holder: HTMLElement;
  readonly headings: HTMLTableRowElement;
  readonly body: HTMLTableSectionElement;
  readonly columns: () => readonly Column[];
}

export interface CellCursor {
  /** The cell that the keyboard is on; null while it is on no row. */
  readonly cell: HTMLElement | null;
  /** Its column's place. */
  readonly at: number;
  /** Puts it into another column. */
  aim(at: number): void;
}

let cursors = 0;

/** Created after the table's own drawing, which makes the rows. */
export function createCursor({ state }: Pick<PacketGen, "state">, grid: Grid): CellCursor {
  const { holder, headings, body, columns } = grid;
  const id = `frame-cell-${++cursors}`;
  let key = "src";
  let cell: HTMLElement | null = null;
  /** The row whose controls Tab stops at: those of 255 would be a long way through the page. */
  let stop: Element | null = null;

  const place = () =>
    Math.max(
      0,
      columns().findIndex((column) => column.key === key),
    );

  function stopAt(line: Element | null): void {
    if (line === stop) return;
    for (const each of [stop, line]) {
      const controls = each?.querySelectorAll<HTMLElement>("input, select") ?? [];
      for (const control of controls) control.tabIndex = each === line ? 0 : -1;
    }
    stop = line;
  }

  function draw(): void {
    const { sel, cursor } = state.now;
    for (const [at, line] of [...body.rows].entries()) {
      line.classList.toggle("sel", sel.has(at));
      line.ariaSelected = String(sel.has(at));
    }
    const now = body.rows[cursor]?.cells[place()] ?? null;
    if (now === cell && body.contains(stop)) return;
    cell?.classList.remove("at");
    cell?.removeAttribute("id");
    cell = now;
    cell?.classList.add("at");
    if (cell) cell.id = id;
    holder.setAttribute("aria-activedescendant", cell ? id : "");
    stopAt(body.rows[Math.max(0, cursor)] ?? null);
    for (const [at, heading] of [...headings.cells].entries()) {
      heading.tabIndex = at === place() ? 0 : -1;
    }
  }

  body.addEventListener("focusin", ({ target }) => {
    if (target instanceof Element) stopAt(target.closest("tr"));
  });
  state.onChange((now, drawn) => {
    draw();
    const moved = drawn && now.frames !== drawn.frames && now.sel !== drawn.sel;
    if (moved) body.rows[now.anchor]?.scrollIntoView({ block: "nearest" });
  });

  return {
    get cell() {
      return cell;
    },
    get at() {
      return place();
    },
    aim(at) {
      key = columns()[at]?.key ?? key;
      draw();
    },
  };
}
