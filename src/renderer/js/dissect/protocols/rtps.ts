/*
 * Splits a UDP payload that begins with the text RTPS into a message header and a run of
 * submessages. The dissector walks from one submessage to the next by the length in its header,
 * while submessage builds the node for each. Both get that length from lengthOf, so the node and
 * the step agree on the byte order.
 */
import { be16, be32, hex, le16, le32, type Names, named, nameOf, txt } from "../bytes.ts";
import {
  type Dissector,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// The wire protocol of DDS: the OMG's DDSI-RTPS.
//
//  Message     "RTPS" | version 2 | vendor 2 | sender 12 | submessages …
//  Submessage  ID 1 | flags 1, the lowest: least significant byte first | length 2 | …
//  DATA        flags 2 | offset 2 | reader 4 | writer 4 | sequence number 8 | …

const HEADER = 4;
/**
 * Bounds the nodes made for one message, however many submessages it holds.
 */
const MOST_SUBMESSAGES = 16;
const DATA = 0x15;
const DATA_HEADER = 20;
/** These two may be empty; any other one without a length is the last. */
const PAD = 0x01;
const INFO_TS = 0x09;

const RTPS_SUB: Names = new Map([
  [0x06, "ACKNACK"],
  [0x07, "HEARTBEAT"],
  [INFO_TS, "INFO_TS"],
  [0x0e, "INFO_DST"],
  [DATA, "DATA"],
  [0x16, "DATA_FRAG"],
]);

const HEAD: readonly SpecRow[] = [
  ["magic", "Magic", 4, "text"],
  ["ver", "Protocol version", 2, "hex"],
  ["vendor", "vendorId", 2, "hex"],
  ["guid", "guidPrefix", 12, "bytes"],
];

const LENGTH_LE: EditDescriptor = { t: "num", le: true };

/**
 * Bit 0 of the flags byte decides for its own submessage, so one message may mix both orders.
 */
const isLittle = (f: Uint8Array, at: number) => ((f[at + 1] ?? 0) & 1) === 1;

/**
 * With the bit set, 0c 00 is 12; without it, the same bytes are 3072.
 */
const lengthOf = (f: Uint8Array, at: number) => (isLittle(f, at) ? le16 : be16)(f, at + 2);

function submessage(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const id = f[at] ?? 0;
  const little = isLittle(f, at);
  const length = lengthOf(f, at);
  const from = at + HEADER;
  const name = `submessageId: ${nameOf(RTPS_SUB, id) ?? hex(id, 2)}`;
  const made = field(`sub${index}`, name, `${length} bytes`, at, HEADER + length);
  const counted = field("len", "octetsToNextHeader", length, at + 2, 2);
  // Editing has to write the number in the order it was read in.
  counted.ed = little ? LENGTH_LE : undefined;
  made.children.push(
    field("id", "submessageId", named(RTPS_SUB, id, 2), at, 1),
    field("flags", "Flags", hex(f[at + 1] ?? 0, 2), at + 1, 1),
    lenOf(counted, little ? "le16" : "be16", from, from + length),
  );
  if (id === DATA && length >= DATA_HEADER) {
    // The sequence number has its high half first, at + 16; the value shown is the low half, at +
    // 20.
    const number = (little ? le32 : be32)(f, at + 20);
    const payload = at + HEADER + DATA_HEADER;
    made.children.push(
      field("reader", "readerEntityId", hex(be32(f, at + 8), 8), at + 8, 4),
      field("writer", "writerEntityId", hex(be32(f, at + 12), 8), at + 12, 4),
      field("wsn", "writerSN", number, at + 16, 8),
      data(f, payload, Math.min(from + length, end), "serializedData"),
    );
  }
  return made;
}

const rtps: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (txt(f, at, Math.min(at + 4, end)) !== "RTPS") {
    asData(ctx, at, end);
    return;
  }
  const title = "Real-Time Publish-Subscribe Wire Protocol";
  const made = push(ctx, layer("rtps", title, at, end - at));
  let o = readSpec(f, made, at, end, HEAD);
  for (let i = 0; i < MOST_SUBMESSAGES && o + HEADER <= end; i++) {
    made.children.push(submessage(f, o, end, i));
    const id = f[o];
    const length = lengthOf(f, o);
    // For other IDs a zero length means that the submessage reaches to the end of the message, so
    // no next header can be found. 09 03 00 00 moves the walk on by 4 bytes, 07 01 00 00 ends it.
    if (length === 0 && id !== INFO_TS && id !== PAD) {
      break;
    }
    o += HEADER + length;
  }
};

export const rtpsFamily: Family = {
  udp: { 7400: rtps, 7401: rtps, 7410: rtps },
  short: { rtps: "RTPS" },
};
