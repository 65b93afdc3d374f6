import { entries, rowsOf } from "./dissect/protocols/families.ts";
import type { Family, ProtoEntries } from "./dissect/sets.ts";

const tables = rowsOf("proto");

/** Short names of the set's layers, and of three link layers of the core. */
export const PROTO_ABBR: Readonly<Record<string, string>> = {
  ...tables.short,
  afdx: "AFDX",
  afdx_sn: "AFDX SN",
  rtag: "R-TAG",
};

/** The first protocol set: applications, and industrial and vehicle protocols. */
export function protocols(): Required<Family> & ProtoEntries {
  return { ...tables, ...entries.proto };
}
