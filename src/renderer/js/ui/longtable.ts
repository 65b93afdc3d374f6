/**
 * A table for tens of thousands of rows: its columns are fixed, and only the lines in sight are
 * drawn, so it opens and scrolls as a short one does.
 */

import { t } from "../i18n.ts";
import { arrange } from "./arrange.ts";
import { el } from "./element.ts";

export interface LongColumn {
  readonly label: string;
  /** A grid track that no content changes, such as `64px` or `2fr`, with 20 px of room in it. */
  readonly width: string;
  readonly num?: boolean;
}

export interface LongTableOptions<Row> {
  readonly columns: readonly LongColumn[];
  /** What a screen reader calls the table. */
  readonly label: string;
  /** Asked each time a line comes into sight; texts are shown as they are given. */
  readonly cells: (row: Row, place: number) => readonly (string | number)[];
  readonly onSelect?: (places: ReadonlySet<number>) => void;
  /** A double click on a row, or Enter. */
  readonly onOpen?: (row: Row, place: number) => void;
}

export interface LongTable<Row> {
  /** Scrolls by itself, in the height that its column leaves. */
  readonly el: HTMLElement;
  /** The places of the selected rows, counted from 0. */
  readonly selection: ReadonlySet<number>;
  /** Shows other rows, from the first, with none selected. */
  setRows(rows: readonly Row[]): void;
  clearSelection(): void;
}

/** As high as the style sheet makes a line. */
const LINE = 28;
/** Drawn above and below the lines in sight, for a quick scroll to find. */
const AHEAD = 10;

let tables = 0;

export function longTable<Row>(options: LongTableOptions<Row>): LongTable<Row> {
  const { columns, label, cells, onSelect, onOpen } = options;
  const id = `long-table-${++tables}`;
  const lines = new Map<number, HTMLTableRowElement>();
  const selection = new Set<number>();
  let rows: readonly Row[] = [];
  /** The row that the keyboard is on; -1 before it came to the table. */
  let cursor = -1;

  const num = (column: number) => (columns[column]?.num ? "num" : null);
  const head = columns.map((column, place) =>
    el("th", { class: num(place), role: "columnheader", text: column.label }),
  );
  const body = el("tbody", { role: "rowgroup" });
  const root = el(
    "div",
    {
      class: "scroll long",
      style: `--columns: ${columns.map(({ width }) => width).join(" ")}`,
      tabindex: 0,
      role: "grid",
      "aria-label": t(label),
      "aria-multiselectable": "true",
      onscroll: draw,
      onkeydown: onKey,
    },
    el(
      "table",
      { class: "data picks", role: "presentation" },
      el("thead", { role: "rowgroup" }, el("tr", { role: "row" }, head)),
      body,
    ),
  );
  new ResizeObserver(draw).observe(root);

  function makeLine(place: number, row: Row): HTMLTableRowElement {
    return el(
      "tr",
      {
        id: `${id}-${place}`,
        role: "row",
        "aria-rowindex": place + 2, // the headings are the first
        style: `top: ${place * LINE}px`,
        onclick: (event) => pick(place, event),
        ondblclick: () => onOpen?.(row, place),
      },
      cells(row, place).map((text, column) =>
        el("td", { class: num(column), role: "gridcell" }, text),
      ),
    );
  }

  function draw(): void {
    const top = Math.floor(root.scrollTop / LINE);
    const first = Math.max(0, top - AHEAD);
    const last = top + Math.ceil(root.clientHeight / LINE) + AHEAD;
    for (const place of lines.keys()) if (place < first || place >= last) lines.delete(place);
    const drawn = rows.slice(first, last).map((row, below) => {
      const place = first + below;
      const line = lines.get(place) ?? makeLine(place, row);
      lines.set(place, line);
      return line;
    });
    arrange(body, drawn);
    mark();
  }

  function mark(): void {
    for (const [place, line] of lines) {
      line.classList.toggle("sel", selection.has(place));
      line.classList.toggle("cursor", place === cursor);
      line.ariaSelected = String(selection.has(place));
    }
    if (lines.has(cursor)) root.setAttribute("aria-activedescendant", `${id}-${cursor}`);
    else root.removeAttribute("aria-activedescendant");
  }

  function selected(): void {
    mark();
    onSelect?.(selection);
  }

  function pick(place: number, keys: { ctrlKey?: boolean; shiftKey?: boolean }): void {
    cursor = place;
    if (keys.ctrlKey) {
      if (!selection.delete(place)) selection.add(place);
    } else if (keys.shiftKey && selection.size > 0) {
      const from = Math.max(...selection);
      for (let each = Math.min(from, place); each <= Math.max(from, place); each++) {
        selection.add(each);
      }
    } else {
      selection.clear();
      selection.add(place);
    }
    selected();
  }

  /** Where a key leads from the row that the keyboard is on. */
  function destination(key: string): number | null {
    const page = Math.max(1, Math.floor(root.clientHeight / LINE) - 2);
    const steps: Readonly<Record<string, number>> = {
      ArrowDown: 1,
      ArrowUp: -1,
      PageDown: page,
      PageUp: -page,
      Home: -rows.length,
      End: rows.length,
    };
    const step = steps[key];
    return step === undefined ? null : Math.max(0, Math.min(cursor + step, rows.length - 1));
  }

  function reveal(place: number): void {
    const room = root.clientHeight - LINE; // under the headings
    const top = place * LINE;
    root.scrollTop = Math.max(top + LINE - room, Math.min(root.scrollTop, top));
    draw();
  }

  function onKey(event: KeyboardEvent): void {
    if (rows.length === 0) return;
    const to = destination(event.key);
    const row = rows[cursor];
    if (to !== null) {
      cursor = to;
      reveal(to);
      if (!event.ctrlKey) pick(to, event);
    } else if (event.key === " ") {
      pick(Math.max(0, cursor), { ctrlKey: true });
    } else if (event.key === "a" && (event.ctrlKey || event.metaKey)) {
      for (const place of rows.keys()) selection.add(place);
      selected();
    } else if (event.key === "Enter" && onOpen && row !== undefined) {
      onOpen(row, cursor);
    } else {
      return;
    }
    event.preventDefault();
  }

  return {
    el: root,
    selection,
    setRows(given) {
      rows = given;
      cursor = -1;
      lines.clear();
      selection.clear();
      body.style.height = `${rows.length * LINE}px`;
      root.ariaRowCount = String(rows.length + 1);
      root.scrollTop = 0;
      draw();
      onSelect?.(selection);
    },
    clearSelection() {
      selection.clear();
      selected();
    },
  };
}
