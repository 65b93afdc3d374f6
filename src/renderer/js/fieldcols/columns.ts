/** The frame table's columns: which there are, and in which order. */

/** Shown until the user makes a list of his own. */
export const DEFAULT_COLUMNS: readonly string[] = [
  "on",
  "n",
  "port",
  "bytes",
  "src",
  "sport",
  "dst",
  "dport",
  "type",
];

/** Always at the right end, and never in a list. */
export const PINNED: readonly string[] = ["fcs", "gap", "sfd", "gapmax"];

const BUILTIN: ReadonlySet<string> = new Set([...DEFAULT_COLUMNS, "ipid", "seq"]);

/** What a field dragged into the table is called: JSON with its path. */
export const FIELD_DRAG = "application/x-pv-field";

/** The column of a dissected field, by the field's path. */
export const fieldColumn = (path: string): string => `f:${path}`;

/** The path of a dissected field's column; null for a column of the table's own. */
export const pathOf = (key: string): string | null => (key.startsWith("f:") ? key.slice(2) : null);

/** What of a list from outside names columns; the default ones when nothing does. */
export function columnsFrom(saved: unknown): readonly string[] {
  const named = (Array.isArray(saved) ? saved : []).filter(
    (key): key is string => typeof key === "string" && (BUILTIN.has(key) || key.startsWith("f:/")),
  );
  return named.length > 0 ? [...new Set(named)] : DEFAULT_COLUMNS;
}

/** The list with the column moved, or added, to just before a place of the old one. */
export function placeColumn(list: readonly string[], key: string, before: number): string[] {
  const from = list.indexOf(key);
  const place = from >= 0 && from < before ? before - 1 : before;
  return list.filter((each) => each !== key).toSpliced(place, 0, key);
}
