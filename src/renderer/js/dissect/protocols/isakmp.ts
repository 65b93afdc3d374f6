/*
 * Takes apart key exchange messages on UDP port 500, and on port 4500 first sorts out what kind of
 * packet arrived. `isakmp` reads the fixed header, then either shows the rest as encrypted or lets
 * `payloads` walk the chain behind it. In that chain the type of each payload stands in the one
 * before it, the first in the header, so the payloads have to be read in order.
 */
import { be16, be32, hexStart, named, nameOf } from "../bytes.ts";
import {
  BYTES,
  bits,
  type Dissector,
  data,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";
import { esp } from "./ipsec.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Key exchange: RFC 2408, its version 2 RFC 7296, in UDP RFC 3948.
//
//  Message  initiator 8 | responder 8 | next payload 1 | version 1 | exchange 1 | flags 1 |
//           message 4 | length 4, all of it | payloads …
//  Payload  next payload 1 | critical 1 bit, reserved 7 | length 2, all of it | …

const IKE_X = new Map([
  [2, "Identity Protection (Main Mode)"],
  [4, "Aggressive"],
  [32, "Quick Mode"],
  [34, "IKE_SA_INIT"],
  [35, "IKE_AUTH"],
  [36, "CREATE_CHILD_SA"],
  [37, "INFORMATIONAL"],
]);

const IKE_P = new Map([
  [0, "NONE"],
  [1, "Security Association (v1)"],
  [33, "Security Association"],
  [34, "Key Exchange"],
  [40, "Nonce"],
  [41, "Notify"],
  [43, "Vendor ID"],
]);

const HEADER_LEN = 28;
/**
 * The length field sits at byte 24 and counts the whole message, so its range starts 24 bytes
 * before the field.
 */
const HEADER: readonly SpecRow[] = [
  ["ispi", "Initiator SPI", 8, "bytes"],
  ["rspi", "Responder SPI", 8, "bytes"],
  ["np", "Next payload", 1, "u", { map: IKE_P }],
  [
    "ver",
    "Version",
    1,
    "hex",
    {
      bits: [
        ["maj", "MjVer", 4, 4],
        ["min", "MnVer", 0, 4],
      ],
    },
  ],
  ["xchg", "Exchange type", 1, "u", { map: IKE_X }],
  [
    "flags",
    "Flags",
    1,
    "hex",
    {
      bits: [
        ["resp", "Response", 5, 1],
        ["vers", "Version", 4, 1],
        ["init", "Initiator", 3, 1],
      ],
    },
  ],
  ["mid", "Message ID", 4, "hex"],
  ["len", "Length", 4, "u", { len: (at, _f, length) => [at - 24, at - 24 + length] }],
];

const PLAIN_BIT = { show: (bit: number) => bit };

/**
 * Bounds the number of nodes that one message can add, however long its chain claims to be.
 */
const MOST_PAYLOADS = 16;
const MOST_SHOWN = 24;
/** In version 1 a flag says that all behind the header is encrypted. */
const ENCRYPTED = 1;

/**
 * `type` comes from the caller, because a payload's own first byte names the next one. The length
 * includes the four header bytes: 12 bytes leave 8 of data, and 4 or fewer leave no data field.
 */
function payload(f: Uint8Array, key: string, type: number, at: number, end: number): FrameNode {
  const length = be16(f, at + 2);
  const stop = Math.min(at + length, end);
  const name = `Payload: ${nameOf(IKE_P, type) ?? type}`;
  const made = field(key, name, `${length} bytes`, at, stop - at);
  made.children.push(
    field("np", "Next payload", named(IKE_P, f[at] ?? 0), at, 1),
    bits(f, "crit", "Critical bit", at + 1, 1, 7, 1, PLAIN_BIT),
    lenOf(field("len", "Payload length", length, at + 2, 2), "be16", at, at + length),
  );
  if (stop > at + 4) {
    const shown = hexStart(f, at + 4, stop, MOST_SHOWN);
    const body = field("data", "Data", shown, at + 4, stop - at - 4);
    body.ed = BYTES;
    made.children.push(body);
  }
  return made;
}

/**
 * With 33 in the message header and a first payload of 48 bytes that names 34, type 33 is read at
 * byte 28 and type 34 at byte 76. A type of 0 ends the chain.
 */
function payloads(f: Uint8Array, made: FrameNode, at: number, end: number): void {
  let type = f[at + 16] ?? 0;
  let o = at + HEADER_LEN;
  for (let i = 0; i < MOST_PAYLOADS && type !== 0 && o + 4 <= end; i++) {
    made.children.push(payload(f, `pl${i}`, type, o, end));
    const length = be16(f, o + 2);
    // A length below the payload's own header cannot lead to a next payload; zero would read the
    // same bytes again until the limit.
    if (length < 4) {
      return;
    }
    type = f[o] ?? 0;
    o += length;
  }
}

const isakmp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const version = (f[at + 17] ?? 0) >> 4;
  const exchange = f[at + 18] ?? 0;
  const kind = `IKEv${version} ${nameOf(IKE_X, exchange) ?? exchange}`;
  const title = `Internet Security Association and Key Management Protocol, ${kind}`;
  const stop = Math.min(at + be32(f, at + 24), end);
  const made = push(ctx, layer("isakmp", title, at, stop - at));
  const o = readSpec(f, made, at, end, HEADER);
  // Only version 1 gives this bit that meaning. Encrypted bytes must not reach `payloads`, which
  // would take them for types and lengths.
  if (version === 1 && (f[at + 19] ?? 0) & ENCRYPTED) {
    if (o < stop) {
      made.children.push(data(f, o, stop, "Encrypted data"));
    }
  } else {
    payloads(f, made, at, stop);
  }
};

/** IPsec in UDP: a lone 0xff keeps the way open, and four zero bytes stand before a key exchange. */
const natt: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at === 1 && f[at] === 0xff) {
    const title = "UDP Encapsulation of IPsec Packets (NAT-keepalive)";
    const made = push(ctx, layer("natt", title, at, 1));
    made.children.push(field("ka", "NAT-keepalive", "0xff", at, 1));
  } else if (end - at >= 4 && be32(f, at) === 0) {
    // The four zero bytes are skipped, so that the offsets in `isakmp` count from the initiator's
    // SPI. Any other value there goes to `esp`.
    isakmp(ctx, at + 4, end);
  } else {
    esp(ctx, at, end);
  }
};

export const isakmpFamily: Family = {
  udp: { 500: isakmp, 4500: natt },
  short: { natt: "NAT-T", isakmp: "ISAKMP" },
};
