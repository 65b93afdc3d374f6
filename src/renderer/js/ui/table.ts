/** The plain data table. */

import { t } from "../i18n.ts";
import { type ChipKind, setText } from "./cards.ts";
import { el } from "./element.ts";
import { keyboardRows } from "./rows.ts";

export type TableHeader = string | { readonly label: string; readonly num?: boolean };

/** A text, a text with its verdict, or an element of the page's own. */
export type TableCell = string | number | readonly [text: string | number, look: ChipKind] | Node;

export interface TableRow {
  /** Fewer than there are columns: the last one stretches over the rest. */
  readonly cells: readonly TableCell[];
  /** Marked, with the soft accent behind it. */
  readonly hot?: boolean;
}

export interface DataTable<Row> extends HTMLTableElement {
  /** Writes only what is different: a text selected in it and a tooltip over it stay. */
  setRows(rows: readonly Row[]): void;
}

/** Without headings where every label is empty. */
export function table<Row extends TableRow>(
  headers: readonly TableHeader[],
  rows: readonly Row[],
  { onRow }: { onRow?: (row: Row, index: number) => void } = {},
): DataTable<Row> {
  const columns = headers.map((header) =>
    typeof header === "string" ? { label: header } : header,
  );
  const num = (column: number) => (columns[column]?.num ? "num" : "");
  const heading = columns.map(({ label }, column) => el("th", { class: num(column), text: label }));
  const body = el("tbody");
  let shown: readonly Row[] = [];

  function makeLine(place: number): HTMLTableRowElement {
    const pick = () => {
      const row = shown[place];
      if (row) onRow?.(row, place);
    };
    const line = el("tr", { onclick: onRow && pick });
    body.append(line);
    return line;
  }

  function write(cell: HTMLTableCellElement, given: TableCell, column: number): void {
    const plain = typeof given !== "object" || given instanceof Node;
    const [text, look] = plain ? ([given, ""] as const) : given;
    if (!(text instanceof Node)) setText(cell, t(String(text)));
    else if (cell.firstChild !== text) cell.replaceChildren(text);
    cell.className = `${num(column)} ${look}`.trim();
  }

  const made: DataTable<Row> = Object.assign(
    el(
      "table",
      { class: onRow ? "data picks" : "data" },
      columns.some(({ label }) => label !== "") && el("thead", null, el("tr", null, heading)),
      body,
    ),
    {
      setRows(given: readonly Row[]) {
        shown = given;
        while (body.rows.length > given.length) body.deleteRow(-1);
        for (const [place, { cells, hot }] of given.entries()) {
          const line = body.rows[place] ?? makeLine(place);
          line.classList.toggle("hot", !!hot);
          while (line.cells.length > cells.length) line.deleteCell(-1);
          for (const [column, cell] of cells.entries()) {
            const drawn = line.cells[column] ?? line.insertCell();
            write(drawn, cell, column);
            drawn.colSpan = column === cells.length - 1 ? Math.max(1, columns.length - column) : 1;
          }
        }
      },
    },
  );
  if (onRow) keyboardRows(body);
  made.setRows(rows);
  return made;
}
