/*
 * Shows a version word and then a chain of blocks, each as a node of its own with type, length and
 * value. The dissector walks the chain and has `block` build each node; both read the same length
 * byte, one to find the next block and the other to bound the value. The title names the first
 * block only.
 */
import { be16, hexOf, type Names, named, nameOf } from "../bytes.ts";
import { BYTES, type Dissector, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Media Redundancy Protocol: IEC 62439-2.
//
//  Frame  version 2 | blocks …, up to one of type 0
//  Block  type 1 | length 1 | value …

const END = 0;
const TEST = 2;
/**
 * The sizes in TEST_ROWS added up: 2 + 6 + 2 + 2 + 2 + 4. A Test block that announces less is
 * shown as plain data instead.
 */
const TEST_SIZE = 18;
const MOST_BLOCKS = 8;

const MRP_T: Names = new Map([
  [1, "Common"],
  [TEST, "Test"],
  [3, "TopologyChange"],
  [4, "LinkDown"],
  [5, "LinkUp"],
]);

const RING_STATE: Names = ["Ring open", "Ring closed"];

const TEST_ROWS: readonly SpecRow[] = [
  ["prio", "Prio", 2, "hex"],
  ["sa", "SA", 6, "mac"],
  ["role", "PortRole", 2],
  ["state", "RingState", 2, "u", { map: RING_STATE }],
  ["trans", "Transition", 2],
  ["ts", "TimeStamp (ms)", 4],
];

function block(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const type = f[at] ?? 0;
  const length = f[at + 1] ?? 0;
  const name = `MRP_${nameOf(MRP_T, type) ?? type}`;
  const made = field(`tlv${index}`, name, `${length} bytes`, at, 2 + length);
  made.children.push(
    field("type", "Type", named(MRP_T, type), at, 1),
    field("len", "Length", length, at + 1, 1),
  );
  const from = at + 2;
  // The node itself spans the announced length, but its value is read no further than the frame
  // goes.
  const to = Math.min(from + length, end);
  if (type === TEST && length >= TEST_SIZE) {
    readSpec(f, made, from, to, TEST_ROWS);
  } else if (from < to) {
    const value = field("data", "Data", hexOf(f, from, to), from, to - from);
    value.ed = BYTES;
    made.children.push(value);
  }
  return made;
}

const mrp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const first = f[at + 2] ?? 0;
  const title = `PROFINET MRP, ${nameOf(MRP_T, first) ?? first}`;
  const { children } = push(ctx, layer("mrp", title, at, end - at));
  children.push(field("ver", "Version", be16(f, at), at, 2));
  let o = at + 2;
  // Two bytes must be left, as `block` reads a type and a length first.
  for (let i = 0; i < MOST_BLOCKS && o + 2 <= end; i++) {
    children.push(block(f, o, end, i));
    // The end block is shown before the loop stops; bytes behind it get no node.
    if (f[o] === END) {
      break;
    }
    // The two bytes of type and length are not counted in the length, so even a length of 0 moves
    // on. A Test block of length 18 puts the next block 20 bytes further.
    o += 2 + (f[o + 1] ?? 0);
  }
};

const ETYPE = 0x88e3;

export const mrpFamily: Family = {
  etype: { [ETYPE]: mrp },
  short: { mrp: "MRP" },
};
