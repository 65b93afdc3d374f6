/*
 * Describes an AVDECC discovery message as a table of rows, which `fixed` turns into a dissector.
 * The rows carry sizes but no offsets, so their order and widths decide where each field is read.
 * The heading is worked out separately from the frame, and the family supplies the short name.
 */
import { type Names, nameOf } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// AVDECC discovery: IEEE 1722.1, clause 6.
//
//  subtype 1 | valid 1 bit, version 3, type 4 | valid time 5 bits, length 11 | entity 8 | …

const AVDECC_T: Names = ["ENTITY_AVAILABLE", "ENTITY_DEPARTING", "ENTITY_DISCOVER"];

/**
 * A type without a name stands as its number, so 2 reads "ENTITY_DISCOVER (2)" and 9 reads "9
 * (9)".
 */
const nameOrNumber = (type: number) => nameOf(AVDECC_T, type) ?? type;
const typeText = (type: number) => `${nameOrNumber(type)} (${type})`;

/**
 * The type is the low four bits of the second byte; the mask removes the valid bit and the version
 * above it.
 */
const title = (f: Uint8Array, at: number) =>
  `IEEE 1722.1 AVDECC Discovery Protocol, ${nameOrNumber((f[at + 1] ?? 0) & 0x0f)}`;

export const adp = fixed(
  "adp",
  title,
  [
    ["subtype", "AVTP Subtype", 1, "hex"],
    [
      "msg",
      "Message Type",
      1,
      "hex",
      {
        bits: [
          ["sv", "Stream ID valid", 7, 1],
          ["ver", "AVTP Version", 4, 3],
          ["type", "Message Type", 0, 4, typeText],
        ],
      },
    ],
    ["vt", "Valid time / control data length", 2, "hex"],
    ["entity", "Entity ID", 8, "bytes"],
    ["model", "Entity Model ID", 8, "bytes"],
    ["caps", "Entity Capabilities", 4, "hex"],
    ["talker", "Talker Stream Sources", 2],
    ["tcaps", "Talker Capabilities", 2, "hex"],
    ["listener", "Listener Stream Sinks", 2],
    ["lcaps", "Listener Capabilities", 2, "hex"],
    ["ctrl", "Controller Capabilities", 4, "hex"],
    ["avail", "Available Index", 4],
    ["gptp", "gPTP Grandmaster ID", 8, "bytes"],
  ],
  { rest: null },
);

export const adpFamily: Family = {
  short: { adp: "AVDECC ADP" },
};
