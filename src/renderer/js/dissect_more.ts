import { entries, rowsOf } from "./dissect/protocols/families.ts";
import type { Family, MoreEntries } from "./dissect/sets.ts";

const tables = rowsOf("more");

/** Short names of the set's layers. */
export const MORE_ABBR: Readonly<Record<string, string>> = tables.short;

/** The second protocol set: link control, routing, security, file, avionics and building protocols. */
export function moreProtocols(): Required<Family> & MoreEntries {
  return { ...tables, ...entries.more };
}
