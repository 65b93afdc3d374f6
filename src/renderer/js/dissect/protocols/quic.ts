import { be16, be32, be64, hex, hexOf, type Names, named, nameOf } from "../bytes.ts";
import { BYTES, bits, type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { besideDtls } from "./dtls.ts";

// QUIC: RFC 9000, its version 2 RFC 9369.
//
//  Long header  1 1 bit, fixed 1, type 2, … 4 | version 4 | destination: length 1, ID … |
//               source: length 1, ID … | …
//  Initial      token's length 1 to 8 | token … | …
//  Packet       length 1 to 8 | packet number and payload, protected …

const TYPES: Names = ["Initial", "0-RTT", "Handshake", "Retry"];
const INITIAL = 0;
const RETRY = 3;
const VERSION_2 = 0x6b3343cf;
const LONG_HEADER_LEN = 7;

const FORM = { show: (form: number) => (form ? "Long Header (1)" : "Short Header (0)") };
const TYPE = { show: (type: number) => named(TYPES, type) };
/** Version 2 numbers the packet types one further than version 1 does. */
const TYPE_2 = {
  show: (type: number) => `${nameOf(TYPES, (type + 3) & 3)} (${type})`,
};

/** A number whose first two bits tell its size. */
function varint(key: string, name: string, f: Uint8Array, at: number) {
  const size = 1 << ((f[at] ?? 0) >> 6);
  const value =
    size === 1
      ? (f[at] ?? 0) & 0x3f
      : size === 2
        ? be16(f, at) & 0x3fff
        : size === 4
          ? be32(f, at) % 0x40000000
          : be64(f, at) & 0x3fffffffffffffffn;
  const made = field(key, name, value, at, size);
  if (size <= 4) {
    made.ed = { t: "num", shift: 0, width: 8 * size - 2 };
  }
  return { made, value: Number(value) };
}

/** A connection ID behind its length; answers the offset after it. */
function connectionId(
  f: Uint8Array,
  made: FrameNode,
  at: number,
  end: number,
  [lengthKey, key]: readonly [string, string],
  name: string,
): number {
  const length = f[at] ?? 0;
  const from = Math.min(at + 1, end);
  const to = Math.min(from + length, end);
  const id = field(key, name, hexOf(f, from, to), from, to - from);
  id.ed = BYTES;
  made.children.push(field(lengthKey, `${name} Length`, length, at, 1), id);
  return to;
}

function longHeader(f: Uint8Array, made: FrameNode, at: number, end: number, type: number): void {
  const version = be32(f, at + 1);
  const text = hex(version, 8);
  made.children.push(field("ver", "Version", version === 1 ? `${text} (1)` : text, at + 1, 4));
  let o = connectionId(f, made, at + 5, end, ["dcil", "dcid"], "Destination Connection ID");
  o = connectionId(f, made, o, end, ["scil", "scid"], "Source Connection ID");
  // A server's list of versions and its request to try again have neither lengths nor a packet.
  if (version === 0 || type === RETRY) {
    if (o < end) {
      made.children.push(data(f, o, end));
    }
    return;
  }
  if (type === INITIAL && o < end) {
    const token = varint("toklen", "Token Length", f, o);
    made.children.push(token.made);
    o += token.made.len + token.value;
  }
  if (o + 2 <= end) {
    const length = varint("len", "Length", f, o);
    made.children.push(length.made);
    o += length.made.len;
  }
  if (o < end) {
    made.children.push(data(f, o, end, "Protected packet number and payload"));
  }
}

const quic: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const first = f[at] ?? 0;
  const long = first >= 0x80;
  // Only the version of this packet says what it is: the rest of its first byte is random.
  const negotiates = long && end - at >= LONG_HEADER_LEN && be32(f, at + 1) === 0;
  const second = be32(f, at + 1) === VERSION_2;
  const type = ((first >> 4) + (second ? 3 : 0)) & 3;
  const kind = negotiates
    ? "Version Negotiation"
    : long
      ? nameOf(TYPES, type)
      : "1-RTT (short header)";
  const made = push(ctx, layer("quic", `QUIC IETF, ${kind}`, at, end - at));
  const head = field("hdr", "Header Form", hex(first, 2), at, 1);
  head.children.push(bits(f, "form", "Header Form", at, 1, 7, 1, FORM));
  made.children.push(head);
  if (!negotiates) {
    head.children.push(bits(f, "fixed", "Fixed Bit", at, 1, 6, 1));
  }
  if (long && !negotiates) {
    head.children.push(bits(f, "ptype", "Packet Type", at, 1, 4, 2, second ? TYPE_2 : TYPE));
  }
  if (long && end - at >= LONG_HEADER_LEN) {
    longHeader(f, made, at, end, type);
  } else if (at + 1 < end) {
    const name = "Protected payload (the connection ID and the rest)";
    made.children.push(data(f, at + 1, end, long ? "Data" : name));
  }
};

export const quicFamily: Family = {
  udp: { 443: besideDtls(quic) },
  short: { quic: "QUIC" },
};
