import type { ChipKind } from "./cards.ts";
import { type TableRow, table } from "./table.ts";

/** A fact with the verdict on it. A label without a value is the name of a section. */
export type FactLine = readonly [label: string, value?: string, look?: ChipKind];

export interface FactTable extends HTMLTableElement {
  /** Writes only what is different. */
  show(lines: readonly FactLine[]): void;
}

export function factTable(): FactTable {
  const made = table<TableRow>(["", ""], []);
  made.classList.add("facts", "selectable");
  return Object.assign(made, {
    show: (lines: readonly FactLine[]) => made.setRows(lines.map(rowOf)),
  });
}

const rowOf = ([label, value, look]: FactLine): TableRow => {
  if (value === undefined) return { cells: ["", label] };
  return { cells: [label, look ? [value, look] : value] };
};
