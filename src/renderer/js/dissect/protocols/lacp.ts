/*
 * Shows the slow protocols that share one EtherType, told apart by their first byte. LACP is read
 * at fixed offsets, and a part is added only if the frame is long enough for it; other subtypes
 * become one data block with a name. Actor and partner have the same layout, so `system` serves
 * both.
 */
import { be16, mac } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecBits, type SpecRow } from "./rows.ts";

// Link Aggregation Control Protocol: IEEE 802.1AX.
//
//  subtype 1 | version 1 | actor 20 | partner 20 | collector 16 | terminator 2 | reserved 50

const LACP = 1;
const OTHERS = new Map([
  [2, "Marker Protocol"],
  [3, "OAM"],
]);

/**
 * The third item is the bit's position from the lowest: a state of 0x3d sets all but Timeout,
 * Defaulted and Expired.
 */
const LACP_ST: readonly SpecBits[] = [
  ["act", "LACP Activity", 0, 1],
  ["to", "LACP Timeout", 1, 1],
  ["agg", "Aggregation", 2, 1],
  ["sync", "Synchronization", 3, 1],
  ["coll", "Collecting", 4, 1],
  ["dist", "Distributing", 5, 1],
  ["def", "Defaulted", 6, 1],
  ["exp", "Expired", 7, 1],
];

const VERSION: readonly SpecRow[] = [["ver", "LACP Version", 1]];

const SYSTEM_LEN = 20;
const SYSTEM: readonly SpecRow[] = [
  ["type", "TLV type", 1],
  ["len", "TLV length", 1],
  ["sysprio", "System Priority", 2],
  ["system", "System", 6, "mac"],
  ["key", "Key", 2],
  ["portprio", "Port Priority", 2],
  ["port", "Port", 2],
  ["state", "State", 1, "hex", { bits: LACP_ST }],
  ["rsv", "Reserved", 3, "bytes"],
];

const COLLECTOR: readonly SpecRow[] = [
  ["coll", "Collector Information", 1],
  ["clen", "Collector length", 1],
  ["cmaxdelay", "Collector Max Delay", 2],
  ["crsv", "Reserved", 12, "bytes"],
  ["term", "Terminator", 1],
  ["tlen", "Terminator length", 1],
];

/**
 * Subtype and version 2, two systems 40, collector 16, terminator 2 and reserved 50. The reserved
 * bytes get no field; what lies beyond them is padding.
 */
const PACKET_LEN = 110;

function system(f: Uint8Array, key: string, name: string, at: number): FrameNode {
  // These offsets follow the SYSTEM rows: address at 4, key at 10, port at 14. A change to the
  // rows has to be made here as well.
  const text = `system ${mac(f, at + 4)}, key ${be16(f, at + 10)}, port ${be16(f, at + 14)}`;
  const made = field(key, name, text, at, SYSTEM_LEN);
  readSpec(f, made, at, at + SYSTEM_LEN, SYSTEM);
  return made;
}

const slow: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const subtype = f[at] ?? 0;
  if (subtype !== LACP) {
    push(ctx, data(f, at, end, OTHERS.get(subtype) ?? "Slow Protocols"));
    return;
  }
  const size = end - at;
  const made = push(ctx, layer("lacp", "Link Aggregation Control Protocol", at, size));
  made.children.push(field("sub", "Slow Protocols subtype", "LACP (0x01)", at, 1));
  readSpec(f, made, at + 1, end, VERSION);
  // 2 bytes and twice SYSTEM_LEN, so both systems are there in full or neither is shown.
  if (size >= 42) {
    made.children.push(
      system(f, "actor", "Actor Information", at + 2),
      system(f, "partner", "Partner Information", at + 22),
    );
  }
  if (size >= 58) {
    readSpec(f, made, at + 42, end, COLLECTOR);
  }
  if (size > PACKET_LEN) {
    made.children.push(data(f, at + PACKET_LEN, end, "Padding"));
  }
};

const ETYPE = 0x8809;

export const lacpFamily: Family = {
  etype: { [ETYPE]: slow },
  short: { lacp: "LACP" },
};
