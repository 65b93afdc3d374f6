import { entries, families } from "./dissect/protocols/families.ts";
import { type MoreEntries, mergeFamilies, type Tables } from "./dissect/sets.ts";

const tables = mergeFamilies(families.more);

/** Short names of the set's layers. */
export const MORE_ABBR: ReadonlyMap<string, string> = tables.short;

/** The second protocol set: link control, routing, security, file, avionics and building protocols. */
export function moreProtocols(): Tables & MoreEntries {
  return { ...tables, ...entries.more };
}
