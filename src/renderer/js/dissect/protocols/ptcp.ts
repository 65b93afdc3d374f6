/*
 * Dissects the clock frames of PROFINET: a fixed head read by the rows of HEAD, then a chain of
 * blocks that each pack type and length into one 16-bit word. The caller passes in the frame ID,
 * at which the layer starts. The chain ends with its closing block, with the region, or at a fixed
 * limit.
 */
import { be16, hex, hexOf, hexStart, type Names, named, nameOf } from "../bytes.ts";
import { BYTES, bits, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import type { Family, FrameIdDissector } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// The clocks of PROFINET: IEC 61158, type 10.
//
//  Frame  frame ID 2 | reserved 12 | sequence 2 | reserved 2 | delay 4 | blocks …
//  Block  type 7 bits, length 9 | value …
//
// The last block is one of type 0.

const LENGTH = 0x1ff;
const END = 0;
const MOST_BLOCKS = 48;

const BLOCK: Names = new Map([
  [END, "End"],
  [1, "Subdomain"],
  [2, "Time"],
  [3, "TimeExtension"],
  [4, "Master"],
  [5, "PortParameter"],
  [6, "DelayParameter"],
  [7, "PortTime"],
  [127, "Organizationally specific"],
]);

const HEAD: readonly SpecRow[] = [
  ["rsv", "Reserved", 12, "bytes"],
  ["seq", "SequenceID", 2],
  ["rsv2", "Reserved", 2],
  ["delay", "Delay10ns", 4],
];

const typeText = (type: number) => named(BLOCK, type);

function kindOf(frameId: number): string {
  if (frameId >= 0xff40) {
    return "Delay";
  }
  return frameId === 0xff20 || frameId === 0xff21 ? "Sync / Follow-Up" : "Announce";
}

/**
 * The caller guarantees the two bytes of the word: 0x0204 is type 1 with a length of 4. A value
 * that passes end is cut, but the length field keeps the region it claims.
 */
function block(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const word = be16(f, at);
  const type = word >> 9;
  const from = at + 2;
  const to = Math.min(from + (word & LENGTH), end);
  const name = nameOf(BLOCK, type) ?? `Block ${type}`;
  const made = field(`blk${index}`, name, hexStart(f, from, to, 24), at, to - at);
  // Type and length share these two bytes, so lenOf also gets a mask that tells which bits are the
  // length.
  const length = bits(f, "len", "Length", at, 2, 0, 9);
  made.children.push(
    bits(f, "type", "Type", at, 2, 9, 7, { show: typeText }),
    lenOf(length, "be16", from, from + (word & LENGTH), { mask: LENGTH }),
  );
  if (from < to) {
    const value = field("value", "Value", hexOf(f, from, to), from, to - from);
    value.ed = BYTES;
    made.children.push(value);
  }
  return made;
}

export const ptcp: FrameIdDissector = (ctx, at, end, frameId) => {
  const { f } = ctx;
  const title = `PROFINET PTCP, ${kindOf(frameId)}`;
  const made = push(ctx, layer("pn_ptcp", title, at, end - at, ["frameid"]));
  made.children.push(field("frameid", "FrameID", hex(frameId, 4), at, 2));
  let o = readSpec(f, made, at + 2, end, HEAD);
  for (let i = 0; i < MOST_BLOCKS && o + 2 <= end; i++) {
    const word = be16(f, o);
    made.children.push(block(f, o, end, i));
    // The word's own two bytes are not in its length, so even an empty block moves the loop on.
    // The stated length is used, not the cut one: a block that is cut puts o past end, and the
    // loop stops.
    o += 2 + (word & LENGTH);
    // What follows the last block only fills the frame.
    if (word >> 9 === END) {
      break;
    }
  }
};

export const ptcpFamily: Family = {
  short: { pn_ptcp: "PTCP" },
};
