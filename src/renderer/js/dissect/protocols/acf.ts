/*
 * Splits a byte range into ACF messages and pushes one layer for each onto the context, up to a
 * limit. The first two bytes of a message give its type and length; CAN, CAN Brief and LIN bodies
 * then go to helpers that add fields to the layer just pushed. The helpers get two ends: `next`,
 * where the message's own length puts it, and `stop`, which is no later than the region's end.
 * They read header bytes unchecked, so the loop must test the size of the header before it calls
 * them.
 */
import { be16, be32, hex, hexOf, type Names, named, nameOf } from "../bytes.ts";
import {
  BYTES,
  bits,
  type DissectionContext,
  data,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { canPayloadWriter, dlcOf } from "./canpayload.ts";
import { bytesField } from "./fields.ts";

// Messages of the AVTP control formats: IEEE 1722, clause 9.
//
//  Message    type 7 bits, length in quadlets 9 | …
//  CAN        flags 1 | bus 1 | timestamp 8 | identifier 4 | payload … | padding …
//  CAN Brief  flags 1 | bus 1 | identifier 4 | payload … | padding …
//  LIN        flags 3 bits, bus 5 | identifier 1 | timestamp 8 | payload … | padding …

const QUADLET = 4;
const MOST_MESSAGES = 32;
const CAN = 1;
const CAN_BRIEF = 2;
const LIN = 3;
const LIN_HEADER = 12;
const EXTENDED = 0x08;
const FD = 0x02;
/**
 * The identifier fills the low 29 bits of its four-byte word; the mask drops the upper three.
 */
const ID_MASK = 0x1fffffff;

/**
 * The position in the list is the type number, so CAN, CAN_BRIEF and LIN above must match places
 * 1, 2 and 3.
 */
const ACF_T: Names = [
  "FlexRay",
  "CAN",
  "CAN Brief",
  "LIN",
  "MOST",
  "GPC",
  "Serial",
  "Parallel",
  "Sensor",
  "Sensor Brief",
  "AECP",
  "Ancillary",
];

const typeText = (type: number) => named(ACF_T, type);

/**
 * Layer keys by type number. Types past the end of this list share the key "acf", and push numbers
 * the repeats.
 */
const KEYS: Names = ["acf", "acf_can", "acf_can_brief", "acf_lin"];

const timestamp = (f: Uint8Array, at: number) =>
  field("ts", "Message Timestamp", hexOf(f, at, at + 8), at, 8);

function flagsField(f: Uint8Array, at: number): FrameNode {
  const flags = field("flags", "Flags", hex(f[at] as number, 2), at, 1);
  flags.children.push(
    bits(f, "pad", "Padding Length", at, 1, 6, 2),
    bits(f, "mtv", "Message Timestamp Valid", at, 1, 5, 1),
    bits(f, "rtr", "Remote Transmission Request", at, 1, 4, 1),
    bits(f, "eff", "Extended Flag Format", at, 1, 3, 1),
    bits(f, "brs", "Bit Rate Switch", at, 1, 2, 1),
    bits(f, "fdf", "CAN FD Format", at, 1, 1, 1),
    bits(f, "esi", "Error State Indicator", at, 1, 0, 1),
  );
  return flags;
}

/**
 * Not every byte count has a DLC: with CAN FD, 12 bytes give 9, but 9 bytes give none and are
 * reported as such.
 */
function dlcText(n: number, fd: boolean): string {
  const dlc = dlcOf(n, fd);
  return dlc < 0 ? `[not a CAN${fd ? " FD" : ""} length: ${n} bytes]` : `${dlc} (${n} bytes)`;
}

/** A CAN message of [at, next), its payload at `from`; the frame may end at `stop` before that. */
function can(f: Uint8Array, made: FrameNode, from: number, next: number, stop: number): void {
  const { start: at, children } = made;
  const flags = f[at + 2] as number;
  const extended = (flags & EXTENDED) !== 0;
  const fd = (flags & FD) !== 0;
  // The top two flag bits count the padding bytes at the message's end. With flags 0xca they give
  // 3: a CAN Brief message of 20 bytes has its payload from 8 to 17, so 9 bytes. The outer maximum
  // keeps the payload from ending before it starts when the padding is larger than the room behind
  // the header.
  const to = Math.max(from, Math.min(next - (flags >> 6), stop));
  const n = to - from;
  const idText = (id: number) => hex(id, extended ? 8 : 3);
  // In both CAN forms the identifier is the last four bytes before the payload, so it is found
  // from `from` and not from the message's start.
  const id = idText(be32(f, from - 4) & ID_MASK);
  made.name += `: ID ${id}, ${n} bytes${fd ? ", CAN FD" : ""}`;

  children.push(flagsField(f, at + 2), bits(f, "bus", "CAN Bus Identifier", at + 3, 1, 0, 5));
  // Only the long form has room for a timestamp: its header takes 16 bytes, that of CAN Brief
  // exactly 8.
  if (from - at > 8) {
    children.push(timestamp(f, at + 4));
  }
  const idShown = (value: number) => `${idText(value)} (${extended ? 29 : 11}-bit)`;
  const idOptions = { hex: true, show: idShown };
  const payload = field("payload", "Payload", hexOf(f, from, to) || "(empty)", from, n);
  // A payload cut off by the region's end is typed as plain bytes. A whole one gets the CAN
  // writer, which needs the places of the flags, the message and the payload because padding and
  // message length change with it.
  payload.ed = next > stop ? BYTES : canPayloadWriter(at + 2, at, from);
  const dlc = field("dlc", "DLC (from the payload length)", dlcText(n, fd), from, n);
  // It has no bytes of its own: it follows from those of the payload.
  dlc.ed = null;
  children.push(bits(f, "id", "CAN Identifier", from - 4, 4, 0, 29, idOptions), dlc, payload);
  if (to < stop) {
    children.push(data(f, to, stop, "Padding"));
  }
}

/**
 * Ends the payload by the same rule as a CAN message, but the byte at offset 2 holds the bus
 * number in its low five bits, and the header is always 12 bytes.
 */
function lin(f: Uint8Array, { start: at, children }: FrameNode, next: number, stop: number): void {
  const from = at + LIN_HEADER;
  const to = Math.max(from, Math.min(next - ((f[at + 2] as number) >> 6), stop));
  children.push(
    bits(f, "pad", "Padding Length", at + 2, 1, 6, 2),
    bits(f, "mtv", "Message Timestamp Valid", at + 2, 1, 5, 1),
    bits(f, "bus", "LIN Bus Identifier", at + 2, 1, 0, 5),
    field("id", "LIN Identifier", hex(f[at + 3] as number, 2), at + 3, 1),
    timestamp(f, at + 4),
    bytesField("payload", "Payload", f, from, to),
  );
}

/** Takes [at, end) apart as ACF messages, one layer each. */
export function acfMessages(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  let o = at;
  for (let i = 0; i < MOST_MESSAGES && o + 2 <= end; i++) {
    // The first word holds both numbers: 0x0404 is type 2 and 4 quadlets, so 16 bytes.
    const type = be16(f, o) >> 9;
    const size = (be16(f, o) & 0x1ff) * QUADLET;
    // A length of zero would leave `o` where it is, so the walk ends and the remaining bytes are
    // shown as padding.
    if (size === 0) {
      break;
    }
    const next = o + size;
    const stop = Math.min(next, end);
    const name = `ACF ${nameOf(ACF_T, type) ?? `type ${type}`}`;
    const made = push(ctx, layer(nameOf(KEYS, type) ?? "acf", name, o, stop - o));
    // The length counts up to `next`, even if the region ends sooner; the mask keeps the type bits
    // of the shared word out of it.
    const length = bits(f, "len", "ACF message length (quadlets)", o, 2, 0, 9);
    made.children.push(
      bits(f, "type", "ACF message type", o, 2, 9, 7, { show: typeText }),
      lenOf(length, "be16", o, next, { mask: 0x01ff, unit: QUADLET }),
    );
    // The sizes are those of the headers: 16, 8 and 12 bytes. A message cut off within its header
    // falls through to plain data.
    if (type === CAN && stop - o >= 16) {
      can(f, made, o + 16, next, stop);
    } else if (type === CAN_BRIEF && stop - o >= 8) {
      can(f, made, o + 8, next, stop);
    } else if (type === LIN && stop - o >= LIN_HEADER) {
      lin(f, made, next, stop);
    } else if (o + 2 < stop) {
      made.children.push(data(f, o + 2, stop));
    }
    o = next;
  }
  // Reached with bytes left after a zero length, after the last message allowed, or when a single
  // byte remains.
  if (o < end) {
    push(ctx, data(f, o, end, "Padding"));
  }
}
