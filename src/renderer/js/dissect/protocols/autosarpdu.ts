/*
 * Walks a UDP payload as AUTOSAR PDUs, each an eight-byte header with its data, and collects them
 * as children of one layer. The length in each header decides where the next one starts.
 */
import { be32, hex, hexOf } from "../bytes.ts";
import {
  BYTES,
  type Dissector,
  data,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";

// PDUs one after another: the AUTOSAR Socket Adaptor.
//
//  ID 4 | length 4 | data …

const HEADER = 8;
const MOST_PDUS = 16;

function pdu(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const id = hex(be32(f, at), 8);
  const length = be32(f, at + 4);
  const from = at + HEADER;
  // Only bytes within the payload are shown, while the PDU's size and its length site keep the
  // length as declared.
  const to = Math.min(from + length, end);
  const made = field(`pdu${index}`, "PDU", `ID ${id}, ${length} bytes`, at, HEADER + length);
  const value = field("data", "Data", hexOf(f, from, to), from, to - from);
  value.ed = BYTES;
  made.children.push(
    field("id", "Header ID", id, at, 4),
    lenOf(field("len", "Length", length, at + 4, 4), "be32", from, from + length),
    value,
  );
  return made;
}

const autosarPdu: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const { children } = push(ctx, layer("autosar_pdu", "AUTOSAR PDUs over UDP", at, end - at));
  let o = at;
  for (let i = 0; i < MOST_PDUS && o + HEADER <= end; i++) {
    children.push(pdu(f, o, end, i));
    // Even an empty PDU moves on by its header of 8 bytes; a length past the end stops the loop
    // and leaves no padding.
    o += HEADER + be32(f, o + 4);
  }
  if (o < end) {
    children.push(data(f, o, end, "Padding"));
  }
};

export const autosarPduFamily: Family = {
  udp: { 60000: autosarPdu },
  short: { autosar_pdu: "AUTOSAR PDU" },
};
