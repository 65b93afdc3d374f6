import { berLenAt } from "../ber.ts";
import { be16, hex, type Names, named, nameOf } from "../bytes.ts";
import {
  type DissectionContext,
  type Dissector,
  data,
  type EditDescriptor,
  field,
  layer,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { osiTransport, TPKT_HEADER } from "./tpkt.ts";

// Manufacturing Message Specification: ISO 9506, over the OSI session of ISO 8327-1.
//
//  Message    TPKT 4 | COTP … | session … | presentation and association, in BER … | MMS PDU …
//  Session    type 1 | length 1, or 0xff and length 2 | parameters …
//  Parameter  code 1 | length 1 | value …
//
// A connection's session header has the rest in its last parameter. Data follows two session
// headers without parameters, the first of which only gives tokens.

const CONNECT = 13;
const ACCEPT = 14;
const DATA_TRANSFER = 1;
const USER_DATA = 0xc1;
const EXTENDED_USER_DATA = 0xc2;
const MOST_PARAMETERS = 16;
const MOST_ELEMENTS = 16;

const SPDU: Names = new Map([
  [CONNECT, "CONNECT (CN) SPDU"],
  [DATA_TRANSFER, "GIVE TOKENS / DATA TRANSFER"],
]);

const PDU: Names = new Map([
  [0xa0, "confirmed-RequestPDU"],
  [0xa1, "confirmed-ResponsePDU"],
  [0xa3, "unconfirmed-PDU"],
  [0xa8, "initiate-RequestPDU"],
  [0xa9, "initiate-ResponsePDU"],
]);

const LONG_LENGTH: EditDescriptor = { t: "num", width: 16 };

type Span = readonly [from: number, to: number];

/** The tags down to the MMS PDU: in data, and in a connection through its association. */
const CONNECT_PDU = 0x31;
const DATA_PATH = [[0x61], [0x30], [0xa0]];
const CONNECT_PATH = [
  [CONNECT_PDU],
  [0xa2],
  ...DATA_PATH,
  [0x60, 0x61], // association request or response
  [0xbe],
  [0x28],
  [0xa0],
];

/** The session's own lengths; one above 254 takes three bytes. */
function sessionSpan(f: Uint8Array, at: number): Span {
  const first = f[at] ?? 0;
  return first === 0xff ? [at + 3, at + 3 + be16(f, at + 1)] : [at + 1, at + 1 + first];
}

/** What a session header carries in its parameters. */
function userData(f: Uint8Array, [from, to]: Span): number | undefined {
  let at = from;
  for (let i = 0; i < MOST_PARAMETERS && at + 2 <= to; i++) {
    const [value, next] = sessionSpan(f, at + 1);
    if (f[at] === USER_DATA || f[at] === EXTENDED_USER_DATA) {
      return value;
    }
    at = next;
  }
  return undefined;
}

/** The value of the first element of [from, to) that has one of the tags. */
function contentOf(f: Uint8Array, [from, to]: Span, tags: readonly number[]): Span | undefined {
  let at = from;
  for (let i = 0; i < MOST_ELEMENTS && at + 2 <= to; i++) {
    const length = berLenAt(f, at + 1);
    if (!length) {
      return undefined;
    }
    const value = at + 1 + length.size;
    if (tags.includes(f[at] as number)) {
      return [value, Math.min(value + length.len, to)];
    }
    at = value + length.len;
  }
  return undefined;
}

function walk(f: Uint8Array, at: number, end: number, path: readonly (readonly number[])[]) {
  let span: Span | undefined = [at, end];
  for (const tags of path) {
    span = span && contentOf(f, span, tags);
  }
  return span && span[0] < span[1] ? span[0] : undefined;
}

/** Where the first byte stands that could start an MMS PDU. */
function search(f: Uint8Array, at: number, end: number): number {
  const found = f.subarray(at, end).findIndex((byte) => byte >= 0xa0 && byte <= 0xa9);
  return found < 0 ? end : at + found;
}

/** Pushes the session's layer; answers where its content starts, and where the layer ends. */
function session(ctx: DissectionContext, at: number, end: number): Span {
  const { f } = ctx;
  const type = f[at] ?? 0;
  const span = sessionSpan(f, at + 1);
  const [from, to] = span;
  const tokens = type === DATA_TRANSFER && f[to] === DATA_TRANSFER && to + 2 <= end;
  const after = Math.min(tokens ? sessionSpan(f, to + 1)[1] : to, end);
  const title = `ISO 8327-1 OSI Session Protocol, ${nameOf(SPDU, type) ?? type}`;
  const length = field("len", "Length", to - from, at + 1, from - at - 1);
  length.ed = length.len > 1 ? LONG_LENGTH : undefined;
  const { children } = push(ctx, layer("ses", title, at, after - at));
  children.push(field("spdu", "SPDU Type", type, at, 1), length);
  const connects = type === CONNECT || type === ACCEPT;
  return [(connects ? userData(f, span) : undefined) ?? after, after];
}

const mms: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  osiTransport(ctx, at, end, "ISO 8073/X.224 COTP");
  const start = at + TPKT_HEADER + 1 + (f[at + TPKT_HEADER] ?? 0);
  if (start + 2 > end) {
    asData(ctx, start, end);
    return;
  }
  const [from, after] = session(ctx, start, end);
  const path = f[from] === CONNECT_PDU ? CONNECT_PATH : DATA_PATH;
  const pdu = walk(f, from, end, path) ?? search(f, after, end);
  if (from < pdu) {
    push(ctx, data(f, from, pdu, "ISO 8823 OSI Presentation and ACSE"));
  }
  if (pdu < end) {
    const tag = f[pdu] ?? 0;
    const made = push(ctx, layer("mms", `MMS, ${nameOf(PDU, tag) ?? hex(tag, 2)}`, pdu, end - pdu));
    made.children.push(field("pdu", "PDU", named(PDU, tag, 2), pdu, 1));
    if (pdu + 1 < end) {
      made.children.push(data(f, pdu + 1, end, "PDU body (BER)"));
    }
  }
};

export const mmsFamily: Family = {
  tcp: { 20001: mms },
  short: { ses: "Session", mms: "MMS" },
};
