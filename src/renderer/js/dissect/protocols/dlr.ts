import { type Names, nameOf } from "../bytes.ts";
import type { Dissector } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { fixed, type SpecRow } from "./rows.ts";

// Device Level Ring: ODVA's CIP Networks Library, volume 2.
//
//  Frame   subtype 1 | version 1 | type 1 | port 1 | address 4 | sequence 4 | …
//  Beacon  … | state 1 | precedence 1 | interval 4 | timeout 4 | reserved 20

const BEACON = 1;

const KNOWN: readonly (readonly [number, string])[] = [
  [BEACON, "Beacon"],
  [2, "Neighbor_Check_Request"],
  [3, "Neighbor_Check_Response"],
];

const FRAME_TYPE: Names = new Map(KNOWN);
const TITLE: Names = new Map([...KNOWN, [4, "Link_Status/Neighbor_Status"]]);
const RING_STATE: Names = [undefined, "Ring Normal", "Ring Fault"];

function title(f: Uint8Array, at: number): string {
  const type = f[at + 2] ?? 0;
  return `Device Level Ring, ${nameOf(TITLE, type) ?? type}`;
}

const HEAD: readonly SpecRow[] = [
  ["sub", "Ring Sub-Type", 1, "hex"],
  ["pver", "Ring Protocol Version", 1],
  ["ftype", "Frame Type", 1, "hex", { map: FRAME_TYPE }],
  ["port", "Source Port", 1],
  ["srcip", "Source IP", 4, "ip4"],
  ["seq", "Sequence Id", 4],
];

const BEACON_ROWS: readonly SpecRow[] = [
  ...HEAD,
  ["state", "Ring State", 1, "u", { map: RING_STATE }],
  ["prio", "Supervisor Precedence", 1],
  ["interval", "Beacon Interval (µs)", 4],
  ["timeout", "Beacon Timeout (µs)", 4],
];

const beacon = fixed("dlr", title, BEACON_ROWS, { rest: "Reserved" });
const other = fixed("dlr", title, HEAD);

const dlr: Dissector = (ctx, at, end) => (ctx.f[at + 2] === BEACON ? beacon : other)(ctx, at, end);

const ETYPE = 0x80e1;

export const dlrFamily: Family = {
  etype: { [ETYPE]: dlr },
  short: { dlr: "DLR" },
};
