import { type Names, nameOf } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed, type SpecRow } from "./rows.ts";

// Distributed Interactive Simulation: IEEE 1278.1.
//
//  PDU           version 1 | exercise 1 | type 1 | family 1 | time 4 | length 2 | status 1 |
//                padding 1 | site 2 | application 2 | entity 2 | …
//  Entity State  … | force 1 | parts 1 | …

const VERSION: Names = new Map([
  [5, "IEEE 1278.1-1995"],
  [6, "IEEE 1278.1a-1998"],
  [7, "IEEE 1278.1-2012"],
]);

const ENTITY_STATE = 1;

const DIS_T: Names = new Map([
  [ENTITY_STATE, "Entity State"],
  [2, "Fire"],
  [3, "Detonation"],
  [20, "Data"],
  [25, "Transmitter"],
  [26, "Signal"],
]);

function title(f: Uint8Array, at: number): string {
  const type = f[at + 2] ?? 0;
  return `Distributed Interactive Simulation, ${nameOf(DIS_T, type) ?? type} PDU`;
}

const HEAD: readonly SpecRow[] = [
  ["ver", "Protocol Version", 1, "u", { map: VERSION }],
  ["exer", "Exercise ID", 1],
  ["type", "PDU Type", 1, "u", { map: DIS_T }],
  ["family", "Protocol Family", 1],
  ["ts", "Timestamp", 4, "hex"],
  ["len", "Length", 2],
  ["status", "PDU Status", 1, "hex"],
  ["pad", "Padding", 1],
  ["site", "Entity ID: Site", 2],
  ["app", "Entity ID: Application", 2],
  ["entity", "Entity ID: Entity", 2],
];

const STATE: readonly SpecRow[] = [
  ...HEAD,
  ["force", "Force ID", 1],
  ["nparts", "Number of Articulation Parameters", 1],
];

const rows = (f: Uint8Array, at: number) => (f[at + 2] === ENTITY_STATE ? STATE : HEAD);

const dis = fixed("dis", title, rows, { rest: "PDU body" });

export const disFamily: Family = {
  udp: { 3000: dis },
  short: { dis: "DIS" },
};
