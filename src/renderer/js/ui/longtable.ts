/**
 * A table for tens of thousands of rows: its columns are fixed, and only the lines in sight are
 * drawn, so it opens and scrolls as a short one does.
 */

import { letterOf } from "../../../core/shared/letterkey.ts";
import { t } from "../i18n.ts";
import { el } from "./element.ts";
import { linesInSight } from "./linesinsight.ts";
import { type ClickKeys, isAdding } from "./rows.ts";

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

let tables = 0;

export function longTable<Row>(options: LongTableOptions<Row>): LongTable<Row> {
  const { columns, label, cells, onSelect, onOpen } = options;
  const id = `long-table-${++tables}`;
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
      onkeydown: onKey,
    },
    el(
      "table",
      { class: "data picks", role: "presentation" },
      el("thead", { role: "rowgroup" }, el("tr", { role: "row" }, head)),
      body,
    ),
  );
  const sight = linesInSight(root, body, drawLine, () => [cursor]);

  function drawLine(place: number): { readonly root: HTMLElement } {
    const row = rows[place] as Row;
    const line = el(
      "tr",
      {
        id: `${id}-${place}`,
        role: "row",
        "aria-rowindex": place + 2, // the headings are the first
        onclick: (event) => pick(place, event),
        ondblclick: () => onOpen?.(row, place),
      },
      cells(row, place).map((text, column) =>
        el("td", { class: num(column), role: "gridcell" }, text),
      ),
    );
    markLine(place, line);
    return { root: line };
  }

  function markLine(place: number, line: HTMLElement): void {
    line.classList.toggle("sel", selection.has(place));
    line.classList.toggle("cursor", place === cursor);
    line.ariaSelected = String(selection.has(place));
  }

  function mark(): void {
    for (const [place, line] of sight.lines) markLine(place, line.root);
    if (cursor >= 0) root.setAttribute("aria-activedescendant", `${id}-${cursor}`);
    else root.removeAttribute("aria-activedescendant");
  }

  function selected(): void {
    mark();
    onSelect?.(selection);
  }

  function pick(place: number, keys: ClickKeys): void {
    cursor = place;
    if (isAdding(keys)) {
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

  function onKey(event: KeyboardEvent): void {
    if (rows.length === 0) return;
    const to = sight.destination(event.key, cursor);
    const row = rows[cursor];
    if (to !== null) {
      cursor = to;
      sight.reveal(to);
      if (isAdding(event)) mark();
      else pick(to, event);
    } else if (event.key === " ") {
      pick(Math.max(0, cursor), { ctrlKey: true });
    } else if (letterOf(event) === "a" && (event.ctrlKey || event.metaKey)) {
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
      selection.clear();
      root.ariaRowCount = String(rows.length + 1);
      root.scrollTop = 0;
      sight.clear();
      sight.show(rows.length);
      mark();
      onSelect?.(selection);
    },
    clearSelection() {
      selection.clear();
      selected();
    },
  };
}
