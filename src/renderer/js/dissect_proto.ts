import { entries, families } from "./dissect/protocols/families.ts";
import { mergeFamilies, type ProtoEntries, type Tables } from "./dissect/sets.ts";

const tables = mergeFamilies(families.proto);

/** Short names of the set's layers, and of three link layers of the core. */
export const PROTO_ABBR: ReadonlyMap<string, string> = new Map([
  ...tables.short,
  ["afdx", "AFDX"],
  ["afdx_sn", "AFDX SN"],
  ["rtag", "R-TAG"],
]);

/** The first protocol set: applications, and industrial and vehicle protocols. */
export function protocols(): Tables & ProtoEntries {
  return { ...tables, ...entries.proto };
}
