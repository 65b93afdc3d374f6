/** The plain data table. */

import { el } from "./element.ts";

export type TableHeader = string | { readonly label: string; readonly num?: boolean };

export interface TableRow {
  readonly cells: readonly (string | number)[];
  /** Marked, with the soft accent behind it. */
  readonly hot?: boolean;
}

export function table<Row extends TableRow>(
  headers: readonly TableHeader[],
  rows: readonly Row[],
  { onRow }: { onRow?: (row: Row, index: number) => void } = {},
): HTMLTableElement {
  const columns = headers.map((header) =>
    typeof header === "string" ? { label: header } : header,
  );
  const num = (column: number) => (columns[column]?.num ? "num" : null);
  const line = (row: Row, index: number) =>
    el(
      "tr",
      { class: row.hot ? "hot" : null, onclick: onRow && (() => onRow(row, index)) },
      row.cells.map((text, column) => el("td", { class: num(column), text })),
    );
  return el(
    "table",
    { class: onRow ? "data picks" : "data" },
    el(
      "thead",
      null,
      el(
        "tr",
        null,
        columns.map(({ label }, column) => el("th", { class: num(column), text: label })),
      ),
    ),
    el("tbody", null, rows.map(line)),
  );
}
