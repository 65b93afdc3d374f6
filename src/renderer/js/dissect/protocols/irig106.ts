/*
 * Turns a UDP datagram on port 50003 into nested layers of recorded telemetry. Control narrows
 * step by step: `transfer` takes the first four bytes, `packet` bounds itself by its own length
 * field, and `mil1553` splits the first message of a body into bus words. The ends passed along
 * are already clipped to the bytes at hand. What is not recognised on the way is shown as plain
 * data.
 */
import { hex, le16, le24, le32, type Names, nameOf } from "../bytes.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { crcField, lnum } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Recorded telemetry: IRIG 106, chapter 10, with messages of MIL-STD-1553. Least significant byte
// first.
//
//  Transfer  version and type 1 | sequence 3
//  Packet    header 24 (PACKET and a checksum) | body …
//  1553      header 18 (MESSAGE) | to a terminal: command 2, data …, status 2
//                                | from one: command 2, status 2, data …

const TRANSFER_HEADER = 4;
const PACKET_HEADER = 24;
/**
 * The PACKET rows fill the 22 bytes before this, so their sizes must keep that sum.
 */
const CHECKSUM_AT = 22;
const SYNC = 0xeb25;
const MIL1553 = 0x19;
/**
 * 24 bytes of packet header and 18 of MESSAGE. With fewer, the message's length field would not be
 * there in full.
 */
const MESSAGE_AT = 42;

const CH10_T: Names = new Map([
  [0x01, "Computer Generated F1 (setup)"],
  [0x09, "PCM F1"],
  [0x11, "Time F1"],
  [MIL1553, "MIL-STD-1553 F1"],
  [0x38, "ARINC-429 F0"],
  [0x68, "Ethernet F0"],
]);

const TRANSFER: readonly SpecRow[] = [
  ["ver", "Version / Type", 1, "hex"],
  ["seq", "Sequence Number", 3, le24],
];

const PACKET: readonly SpecRow[] = [
  ["sync", "Packet Sync", 2, "lehex"],
  ["chan", "Channel ID", 2, "le"],
  ["plen", "Packet Length", 4, "le"],
  ["dlen", "Data Length", 4, "le"],
  ["dtver", "Data Type Version", 1, "hex"],
  ["seq", "Sequence Number", 1],
  ["flags", "Packet Flags", 1, "hex"],
  ["dtype", "Data Type", 1, "hex", { map: CH10_T }],
  ["rtc", "Relative Time Counter", 6, "bytes"],
];

const MESSAGE: readonly SpecRow[] = [
  ["csdw", "Channel Specific Data Word (message count)", 4, "le"],
  ["ts", "Intra-packet time stamp", 8, "bytes"],
  ["bsw", "Block Status Word", 2, "lehex"],
  ["gap", "Gap times", 2, "lehex"],
  ["mlen", "Length (bytes)", 2, "le"],
];

/** The sum of the little-endian words of [from, to). */
function wordSum(f: Uint8Array, from: number, to: number): number {
  let sum = 0;
  // The range must have an even size, or the last word would take in the byte at `to`. The
  // header's sum runs over 22 bytes, which is eleven words.
  for (let at = from; at < to; at += 2) {
    sum += le16(f, at);
  }
  return sum & 0xffff;
}

const LE = { le: true };
const WORD_EDIT: EditDescriptor = { t: "num", hex: true, le: true };
const hex4 = (value: number) => hex(value, 4);

const terminal = (f: Uint8Array, at: number) => bits(f, "rt", "RT address", at, 2, 11, 5, LE);

/**
 * From the top bit down the word holds 5 bits of address, 1 of direction, 5 of subaddress and 5 of
 * count. So 0x2c43 reads as RT 5, transmit, subaddress 2, 3 words.
 */
function command(f: Uint8Array, at: number): FrameNode {
  const word = le16(f, at);
  const way = word & 0x0400 ? "transmit" : "receive";
  const text = `RT ${word >> 11}, ${way}, subaddress ${(word >> 5) & 31}, ${wordCount(word)} words`;
  const made = field("cmd", "Command word", text, at, 2);
  made.ed = WORD_EDIT;
  made.children.push(
    terminal(f, at),
    bits(f, "tr", "T/R", at, 2, 10, 1, LE),
    bits(f, "sa", "Subaddress", at, 2, 5, 5, LE),
    bits(f, "wc", "Word count / mode code", at, 2, 0, 5, LE),
  );
  return made;
}

/**
 * Five bits cannot hold 32, so a count of zero stands for it: 0x2c40 gives 32 words, 0x2c43 gives
 * 3.
 */
const wordCount = (word: number) => word & 31 || 32;

function status(f: Uint8Array, at: number): FrameNode {
  const word = le16(f, at);
  const error = word & 0x0400 ? ", message error" : "";
  const busy = word & 0x0008 ? ", busy" : "";
  const made = field("status", "Status word", `RT ${word >> 11}${error}${busy}`, at, 2);
  made.ed = WORD_EDIT;
  made.children.push(
    terminal(f, at),
    bits(f, "me", "Message error", at, 2, 10, 1, LE),
    bits(f, "busy", "Busy", at, 2, 3, 1, LE),
  );
  return made;
}

/** The words of one message, in the order in which they were on the bus. */
function words(f: Uint8Array, at: number, end: number): FrameNode[] {
  if (at + 2 > end) {
    return [];
  }
  const word = le16(f, at);
  const transmit = (word & 0x0400) !== 0;
  const fields = [command(f, at)];
  let o = at + 2;
  if (transmit && o + 2 <= end) {
    fields.push(status(f, o));
    o += 2;
  }
  // A receiving terminal answers last, so two bytes are held back for its status. If the command
  // counts 3 words but the message has 8 bytes, two data words are shown and the last two bytes
  // are still read as the status.
  const stop = transmit ? end : end - 2;
  for (let i = 0; i < wordCount(word) && o + 2 <= stop; i++, o += 2) {
    fields.push(lnum(`dw${i}`, "Data word", f, o, 2, hex4));
  }
  if (!transmit && o + 2 <= end) {
    fields.push(status(f, o));
  }
  return fields;
}

function mil1553(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const made = push(ctx, layer("mil1553", "MIL-STD-1553 message", at, end - at));
  const from = readSpec(f, made, at, end, MESSAGE);
  // A terminal that stays silent leaves out its words; the next message follows at once.
  const counted = le16(f, from - 2);
  // The length is the last MESSAGE row, two bytes before `from`, and counts from the command word.
  // A length of zero gives no bound, so the words then run to the end of the packet.
  made.children.push(...words(f, from, counted > 0 ? Math.min(from + counted, end) : end));
}

function packet(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const type = f[at + 15] ?? 0;
  const title = `IRIG 106 Chapter 10 packet, ${nameOf(CH10_T, type) ?? hex(type, 2)}`;
  const body = at + PACKET_HEADER;
  // A length beyond the capture is cut at `end`, and one below 24 is raised to the header's size.
  // A packet length of 10 therefore gives a layer of 24 bytes with no body.
  const stop = Math.max(body, Math.min(at + le32(f, at + 4), end));
  const made = push(ctx, layer("ch10", title, at, stop - at));
  readSpec(f, made, at, body, PACKET);
  const sum = at + CHECKSUM_AT;
  // The sum stops where the checksum itself begins, so the stored value does not count towards
  // itself.
  made.children.push(crcField("hsum", "Header Checksum", f, sum, at, sum, wordSum, true));
  if (type === MIL1553 && stop - at >= MESSAGE_AT) {
    mil1553(ctx, body, stop);
  } else if (body < stop) {
    push(ctx, data(f, body, stop, "Packet body"));
  }
}

const transfer: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const title = "IRIG 106 Chapter 10 over UDP (transfer header)";
  const from = Math.min(at + TRANSFER_HEADER, end);
  readSpec(f, push(ctx, layer("ch10udp", title, at, from - at)), at, from, TRANSFER);
  // A whole packet header must be left before `packet` may run, since it reads fixed offsets up to
  // 24 and never ends its layer earlier.
  const known = end - from >= PACKET_HEADER && le16(f, from) === SYNC;
  (known ? packet : asData)(ctx, from, end);
};

export const irig106Family: Family = {
  udp: { 50003: transfer },
  short: { ch10udp: "Ch10 UDP", ch10: "IRIG 106 Ch10", mil1553: "MIL-STD-1553" },
};
