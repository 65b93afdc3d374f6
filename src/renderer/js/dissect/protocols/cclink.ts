import type { Names } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// CC-Link IE Field: IEC 61158, type 23.
//
//  destination 1 | data type 1 | source 1 | node type 1 | sequence 2 | length 2 | …

const DATA_TYPE: Names = new Map([
  [0x10, "Token"],
  [0x20, "Cyclic"],
  [0x22, "Transient"],
]);

const cclink = fixed("cclink_ie", "CC-Link IE Field", [
  ["dst", "Destination station", 1],
  ["dtype", "Data type", 1, "hex", { map: DATA_TYPE }],
  ["src", "Source station", 1],
  ["node", "Node type", 1, "hex"],
  ["seq", "Sequence", 2],
  ["len", "Data length", 2],
]);

const ETYPE = 0x890f;

export const cclinkFamily: Family = {
  etype: { [ETYPE]: cclink },
  short: { cclink_ie: "CC-Link IE" },
};
