/*
 * Takes an OPC UA PubSub message apart, for its EtherType and for UDP port 4840. The dissector
 * walks forward with one offset, o, which add moves on by the length of each node it accepts. Flag
 * bytes read on the way decide which parts follow, so parts must be added in wire order. What is
 * left after the last announced part becomes one data node.
 */
import { hex, le32 } from "../bytes.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { bytesField, lnum, tfield } from "./fields.ts";

// OPC UA PubSub: IEC 62541-14. Least significant byte first.
//
//  flags 1 | flags 1 | flags 1 | publisher … | class 16 | group: flags 1, writer group 2,
//  version 4, message 2, sequence 2 | payload: count 1, writers 2 … | messages …
//
// Each part stands there only if a flag says so.

const PUBLISHER = 0x10;
const GROUP = 0x20;
const PAYLOAD = 0x40;
const EXTENDED = 0x80;
const CLASS = 0x08;
const MOST_WRITERS = 16;

const hex2 = (value: number) => hex(value, 2);

/** The publisher's number, or its name as a counted text. */
function publisher(f: Uint8Array, at: number, end: number, type: number): FrameNode[] {
  if (type === 3) {
    return [bytesField("pubid", "PublisherId", f, at, at + 8)];
  }
  if (type === 4) {
    const from = at + 4;
    // The length comes from the message and may point past its end, so the text is clamped to end,
    // while lenOf still gets the announced range.
    const to = from + le32(f, at);
    return [
      lenOf(lnum("publen", "PublisherId length", f, at, 4), "le32", from, to),
      tfield("pubid", "PublisherId", f, from, Math.min(to, Math.max(from, end))),
    ];
  }
  return [lnum("pubid", "PublisherId", f, at, type === 1 ? 2 : type === 2 ? 4 : 1)];
}

const GROUP_FIELDS = [
  ["wg", "WriterGroupId", 2],
  ["gver", "GroupVersion", 4],
  ["nmn", "NetworkMessageNumber", 2],
  ["seq", "SequenceNumber", 2],
] as const;

const uadp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const title = "OPC UA PubSub UADP NetworkMessage";
  const { children } = push(ctx, layer("uadp", title, at, end - at));
  let o = at;
  const add = (...fields: readonly FrameNode[]) => {
    for (const made of fields) {
      // A node starting at or after end is dropped and leaves o alone, so later parts are dropped
      // too.
      if (o < end) {
        children.push(made);
        o += made.len;
      }
    }
  };
  const flags = f[at] ?? 0;
  const head = field("vf", "UADPVersion / UADPFlags", hex(flags, 2), at, 1);
  head.children.push(
    bits(f, "ver", "UADPVersion", at, 1, 0, 4),
    bits(f, "pid", "PublisherId enabled", at, 1, 4, 1),
    bits(f, "gh", "GroupHeader enabled", at, 1, 5, 1),
    bits(f, "ph", "PayloadHeader enabled", at, 1, 6, 1),
    bits(f, "ext1", "ExtendedFlags1 enabled", at, 1, 7, 1),
  );
  add(head);
  // Read before add moves o past this byte. Without the flag it is 0, which means a one-byte
  // publisher and no class.
  const more = flags & EXTENDED ? (f[o] ?? 0) : 0;
  if (flags & EXTENDED) {
    add(lnum("ef1", "ExtendedFlags1", f, o, 1, hex2));
  }
  if (more & EXTENDED) {
    add(lnum("ef2", "ExtendedFlags2", f, o, 1, hex2));
  }
  if (flags & PUBLISHER) {
    add(...publisher(f, o, end, more & 7));
  }
  if (more & CLASS) {
    add(bytesField("dscid", "DataSetClassId", f, o, o + 16));
  }
  if (flags & GROUP) {
    const groupFlags = f[o] ?? 0;
    add(lnum("gflags", "GroupFlags", f, o, 1, hex2));
    for (const [i, [key, name, size]] of GROUP_FIELDS.entries()) {
      // Row i of the table belongs to bit i: 0x0f announces all four fields, 0x01 just the
      // WriterGroupId.
      if (groupFlags & (1 << i)) {
        add(lnum(key, name, f, o, size));
      }
    }
  }
  if (flags & PAYLOAD && o < end) {
    const count = Math.min(f[o] ?? 0, MOST_WRITERS);
    add(lnum("count", "Message Count", f, o, 1));
    // The count is shown as sent, but the loop stops at 16 or where two bytes no longer fit: 41 03
    // 0100 02 gives one id and one byte of data.
    for (let i = 0; i < count && o + 2 <= end; i++) {
      add(lnum(`dsw${i}`, "DataSetWriterId", f, o, 2));
    }
  }
  if (o < end) {
    children.push(data(f, o, end, "DataSetMessages"));
  }
};

const ETYPE = 0xb62c;

export const uadpFamily: Family = {
  etype: { [ETYPE]: uadp },
  udp: { 4840: uadp },
  short: { uadp: "OPC UA UADP" },
};
