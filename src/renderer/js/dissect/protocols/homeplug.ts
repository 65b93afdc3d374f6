/*
 * Shows the head of a HomePlug AV message, found by its EtherType. The first byte picks the table
 * of rows: 0 gives version and type, any other value gives the fragmentation field too.
 */
import type { Family } from "../sets.ts";
import { fixed, type SpecRow } from "./rows.ts";

// HomePlug AV: IEEE 1901. Least significant byte first.
//
//  version 1 | type 2 | from version 1 on: fragmentation 2 | message …

const HPAV_MM = new Map([
  [0x0014, "CC_DISCOVER_LIST.REQ"],
  [0x601c, "CM_AMP_MAP.REQ"],
  [0x6020, "CM_BRG_INFO.REQ"],
  [0x6038, "CM_NW_INFO.REQ"],
  [0xa000, "VS_SW_VER.REQ"],
]);

const VERSION_0: readonly SpecRow[] = [
  ["mmv", "MMV", 1],
  ["mmtype", "MMTYPE", 2, "lehex", { map: HPAV_MM }],
];
/**
 * Built on the shorter table, so a change to the first 3 bytes reaches both versions.
 */
const VERSION_1: readonly SpecRow[] = [...VERSION_0, ["fmi", "FMI", 2, "lehex"]];

const homeplug = fixed("homeplug", "HomePlug AV protocol", (f, at) =>
  f[at] === 0 ? VERSION_0 : VERSION_1,
);

const ETYPE = 0x88e1;

export const homeplugFamily: Family = {
  etype: { [ETYPE]: homeplug },
  short: { homeplug: "HomePlug AV" },
};
