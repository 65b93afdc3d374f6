/*
 * Takes a TCP segment on port 102 apart in three layers. The tpkt dissector checks the outer
 * header, limits the range to the length given there, lets cotp add its layer and then decides
 * whether the rest goes to s7 or to asData. From s7 the control passes to parameter, and for a
 * read on to readItems and readItem. The ranges for links between lengths and contents come from
 * the declared lengths, while the nodes for contents are cut to the bytes at hand.
 */
import { be16, be24, hex, type Names, named, nameOf } from "../bytes.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  data,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { COTP_DATA, COTP_TYPE, cotpType, TPKT_HEADER, TPKT_VERSION } from "./tpkt.ts";

// S7 communication, which has no public standard, over ISO 8073 in TCP (RFC 1006).
//
//  TPKT       version 1 | reserved 1 | length 2, all of it | …
//  COTP       length 1 | PDU type 1 | of data: last unit 1 bit, number 7 | …
//  S7         0x32 | ROSCTR 1 | reserved 2 | reference 2 | parameter length 2 | data length 2 |
//             of an answer: error class 1, code 1 | parameter … | data …
//  Parameter  function 1 | of a read: item count 1, items …
//  Item       0x12 | length 1 | syntax 1 | transport size 1 | length 2 | DB number 2 | area 1 |
//             address 3

const SHORTEST = 7;

const S7 = 0x32;
/**
 * Bytes before the parameter: an answer has two more, for its error class and code.
 */
const S7_HEADER = 10;
const ANSWER_HEADER = 12;
const ACK = 2;
const ACK_DATA = 3;
const SETUP = 0xf0;
const READ_VAR = 0x04;
const ITEM = 12;
const MOST_ITEMS = 8;
const S7ANY = 0x10;

const S7_ROS: Names = new Map([
  [1, "Job"],
  [ACK, "Ack"],
  [ACK_DATA, "Ack_Data"],
  [7, "Userdata"],
]);

const S7_FN: Names = new Map([
  [SETUP, "Setup communication"],
  [READ_VAR, "Read Var"],
  [0x05, "Write Var"],
  [0x1a, "Request download"],
  [0x28, "PI-Service"],
  [0x29, "PLC Stop"],
]);

const S7_AREA: Names = new Map([
  [0x81, "Inputs (I)"],
  [0x82, "Outputs (Q)"],
  [0x83, "Flags (M)"],
  [0x84, "Data blocks (DB)"],
  [0x1c, "Counter (C)"],
  [0x1d, "Timer (T)"],
]);

/**
 * This length counts the whole unit with its header, so its range starts two bytes before the
 * length field.
 */
const TPKT: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["res", "Reserved", 1],
  ["len", "Length", 2, "u", { len: (at, _f, n) => [at - 2, at - 2 + n] }],
];

const HEAD: readonly SpecRow[] = [
  ["ros", "ROSCTR", 1, "u", { map: S7_ROS }],
  ["red", "Redundancy Identification (Reserved)", 2, "hex"],
  ["ref", "Protocol Data Unit Reference", 2],
];

const ERROR: readonly SpecRow[] = [
  ["ecls", "Error class", 1],
  ["ecode", "Error code", 1],
];

const SETUP_ROWS: readonly SpecRow[] = [
  ["rsv", "Reserved", 1],
  ["amqc", "Max AmQ (parallel jobs with ack) calling", 2],
  ["amqd", "Max AmQ (parallel jobs with ack) called", 2],
  ["pdu", "PDU length", 2],
];

const COUNT: readonly SpecRow[] = [["count", "Item count", 1]];

const ITEM_HEAD: readonly SpecRow[] = [
  ["spec", "Variable specification", 1, "hex"],
  ["ilen", "Length of following address specification", 1],
];

const ITEM_PLACE: readonly SpecRow[] = [
  ["len", "Length", 2],
  ["db", "DB number", 2],
  ["area", "Area", 1, "hex", { map: S7_AREA }],
];

/**
 * Needs 12 bytes from at on, which readItems has checked. The fields are added in byte order,
 * hence the two tables around the hand-made ones.
 */
function readItem(f: Uint8Array, at: number, index: number): FrameNode {
  // The low three bits are the bit number, the rest is the byte: 0x000012 is 18, so byte 2, bit 2.
  const address = be24(f, at + 9);
  const [byte, bit] = [address >> 3, address & 7];
  const area = f[at + 8] as number;
  const place = `${nameOf(S7_AREA, area) ?? hex(area, 2)} ${be16(f, at + 6)}.DBX ${byte}.${bit}`;
  const made = field(`item${index}`, `Item [${index + 1}]`, place, at, ITEM);
  const syntax = f[at + 2] as number;
  const size = f[at + 3] as number;
  readSpec(f, made, at, at + ITEM, ITEM_HEAD);
  made.children.push(
    field("syn", "Syntax Id", syntax === S7ANY ? "S7ANY (0x10)" : hex(syntax, 2), at + 2, 1),
    field("tsize", "Transport size", size === 2 ? "BYTE (2)" : size, at + 3, 1),
  );
  readSpec(f, made, at + 4, at + ITEM, ITEM_PLACE);
  const text = `${address} (byte ${byte}, bit ${bit})`;
  made.children.push(field("addr", "Address", text, at + 9, 3));
  return made;
}

/**
 * Expects at on the item count, not on the function code.
 */
function readItems(f: Uint8Array, parent: FrameNode, at: number, end: number): void {
  let o = readSpec(f, parent, at, end, COUNT);
  // The count is a claim of the sender; the cap bounds the nodes and the loop's other tests keep
  // each item within the range.
  const count = Math.min(f[at] as number, MOST_ITEMS);
  // An item that says another length has another layout, too.
  for (let i = 0; i < count && o + ITEM <= end && f[o + 1] === ITEM - 2; i++) {
    parent.children.push(readItem(f, o, i));
    o += ITEM;
  }
  // Holds items past the eighth, those of another layout and one that is cut short.
  if (o < end) {
    parent.children.push(data(f, o, end));
  }
}

/**
 * Reads the function code at once, so the range must not be empty; s7 sees to that.
 */
function parameter(f: Uint8Array, at: number, end: number): FrameNode {
  const code = f[at] as number;
  const made = field("param", "Parameter", nameOf(S7_FN, code) ?? hex(code, 2), at, end - at);
  made.children.push(field("fn", "Function", named(S7_FN, code, 2), at, 1));
  // The function code and the 7 bytes of SETUP_ROWS make 8. A shorter setup falls through to the
  // raw bytes below.
  if (code === SETUP && end - at >= 8) {
    readSpec(f, made, at + 1, end, SETUP_ROWS);
  } else if (code === READ_VAR && end - at >= 2) {
    readItems(f, made, at + 1, end);
  } else if (end - at > 1) {
    made.children.push(bytesField("pdata", "Parameter data", f, at + 1, end));
  }
  return made;
}

/**
 * The caller has made sure that the header for this kind of message is complete, so the fixed
 * reads need no tests here.
 */
function s7(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const kind = f[at + 1] as number;
  const answer = kind === ACK || kind === ACK_DATA;
  const from = at + (answer ? ANSWER_HEADER : S7_HEADER);
  const paramLength = be16(f, at + 6);
  const dataLength = be16(f, at + 8);
  // Stays as declared even when it lies past end, because the length fields refer to it. An answer
  // with 8 parameter bytes has its data at at + 20.
  const dataAt = from + paramLength;
  const dataEnd = dataAt + dataLength;
  // A segment may end right behind the header, and then there is no function code to put in the
  // title.
  const fn = paramLength > 0 && from < end ? nameOf(S7_FN, f[from] as number) : undefined;
  const title = `S7 Communication, ${nameOf(S7_ROS, kind) ?? kind}${fn ? `, ${fn}` : ""}`;
  const made = push(ctx, layer("s7", title, at, end - at));
  made.children.push(field("pid", "Protocol Id", hex(S7, 2), at, 1));
  readSpec(f, made, at + 1, end, HEAD);
  made.children.push(
    lenOf(field("plen", "Parameter length", paramLength, at + 6, 2), "be16", from, dataAt),
    lenOf(field("dlen", "Data length", dataLength, at + 8, 2), "be16", dataAt, dataEnd),
  );
  // Comes after the two lengths, so that the children stay in byte order.
  if (answer) {
    readSpec(f, made, at + S7_HEADER, end, ERROR);
  }
  if (paramLength > 0 && from < end) {
    made.children.push(parameter(f, from, Math.min(dataAt, end)));
  }
  if (dataLength > 0 && dataAt < end) {
    made.children.push(bytesField("data", "Data", f, dataAt, Math.min(dataEnd, end)));
  }
}

/**
 * The length byte does not count itself, so the layer has one byte more: a length of 2 makes 3,
 * cut to what is there.
 */
function cotp(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const length = f[at] as number;
  const type = cotpType(f, at);
  const title = `ISO 8073/X.224 COTP, ${nameOf(COTP_TYPE, type) ?? hex(f[at + 1] as number, 2)}`;
  const { children } = push(ctx, layer("cotp", title, at, Math.min(1 + length, end - at)));
  children.push(
    field("len", "Length", length, at, 1),
    field("pdu", "PDU Type", named(COTP_TYPE, type, 2), at + 1, 1),
  );
  // Other unit types have no such bits in their third byte.
  if (type === COTP_DATA) {
    children.push(
      bits(f, "eot", "Last data unit", at + 2, 1, 7, 1),
      bits(f, "nr", "TPDU number", at + 2, 1, 0, 7),
    );
  }
}

const tpkt: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // Four bytes of TPKT and three of a COTP data unit are read without further tests.
  if (end - at < SHORTEST || f[at] !== TPKT_VERSION) {
    asData(ctx, at, end);
    return;
  }
  const made = push(ctx, layer("tpkt", "TPKT, Version: 3", at, TPKT_HEADER));
  readSpec(f, made, at, end, TPKT);
  // Bytes behind the declared length are left out, and a length past the segment is cut to end.
  // The lower bound keeps the COTP bytes in range: a length of 0 still gives at + 7.
  const stop = Math.max(at + SHORTEST, Math.min(at + be16(f, at + 2), end));
  const cotpAt = at + TPKT_HEADER;
  cotp(ctx, cotpAt, stop);
  // A COTP length of 2 puts the message at at + 7.
  const o = cotpAt + 1 + (f[cotpAt] as number);
  // The COTP length may point past the frame, where there is no byte to read.
  const kind = f[o + 1] ?? 0;
  // Has to match the choice in s7, which relies on a complete header.
  const header = kind === ACK || kind === ACK_DATA ? ANSWER_HEADER : S7_HEADER;
  // The rest of another protocol's long message may begin like one of these.
  if (stop - o >= header && f[o] === S7 && nameOf(S7_ROS, kind)) {
    s7(ctx, o, stop);
  } else {
    asData(ctx, o, stop);
  }
};

export const s7commFamily: Family = {
  tcp: { 102: tpkt },
  short: { tpkt: "TPKT", cotp: "COTP", s7: "S7comm" },
};
