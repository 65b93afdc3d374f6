import { be16, be24, nameOf } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Datagram Transport Layer Security: RFC 6347.
//
//  Record     type 1 | version 2 | epoch 2 | sequence 6 | length 2 | …
//  Handshake  type 1 | length 3 | sequence 2 | offset 3 | fragment length 3 | …
//  Hello      version 2 | random 32 | …

const CONTENT = new Map([
  [20, "Change Cipher Spec"],
  [21, "Alert"],
  [22, "Handshake"],
  [23, "Application Data"],
]);
const HANDSHAKE_RECORD = 22;

/** From here on a record of version 1.3: what its short header holds is encrypted, or for the two ends. */
const SHORT_HEADER = 32;

const VERSIONS = new Map([
  [0xfeff, "DTLS 1.0"],
  [0xfefd, "DTLS 1.2"],
  [0xfefc, "DTLS 1.3"],
]);

const HEADER: readonly SpecRow[] = [
  ["type", "Content Type", 1, "u", { map: CONTENT }],
  ["ver", "Version", 2, "hex", { map: VERSIONS }],
  ["epoch", "Epoch", 2],
  ["seq", "Sequence Number", 6, "bytes"],
  ["len", "Length", 2, "u", { len: (at, _f, length) => [at + 2, at + 2 + length] }],
];

const HELLOS = new Map([
  [1, "Client Hello"],
  [2, "Server Hello"],
  [3, "Hello Verify Request"],
  [11, "Certificate"],
]);
const HANDSHAKE: readonly SpecRow[] = [
  ["hstype", "Handshake Type", 1, "u", { map: HELLOS }],
  ["hslen", "Length", 3],
  ["msgseq", "Message Sequence", 2],
  ["fragoff", "Fragment Offset", 3],
  ["fraglen", "Fragment Length", 3],
];
const HELLO: readonly SpecRow[] = [
  ["cver", "Version", 2, "hex"],
  ["random", "Random", 32, "bytes"],
];
const SERVER_HELLO = 2;

const dtls: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const type = f[at] ?? 0;
  const title = `Datagram Transport Layer Security, ${nameOf(CONTENT, type) ?? type}`;
  const made = push(ctx, layer("dtls", title, at, end - at));
  if (type >= SHORT_HEADER) {
    made.children.push(data(f, at, end));
    return;
  }
  let o = readSpec(f, made, at, end, HEADER);
  let rest = "Data";
  // From the second epoch on everything is encrypted.
  if (type === HANDSHAKE_RECORD && be16(f, at + 3) === 0 && end - at >= 25) {
    const message = f[o] ?? 0;
    const begins = be24(f, o + 6) === 0;
    o = readSpec(f, made, o, end, HANDSHAKE);
    if (message <= SERVER_HELLO && begins) {
      o = readSpec(f, made, o, end, HELLO);
      rest = "Session ID, cookie, cipher suites, extensions";
    }
  }
  if (o < end) {
    made.children.push(data(f, o, end, rest));
  }
};

/** A protocol that shares its port with DTLS leaves these first bytes to it: RFC 7983. */
export const besideDtls =
  (other: Dissector): Dissector =>
  (ctx, at, end) => {
    const first = ctx.f[at] ?? 0;
    const dissector = first >= 20 && first < 64 ? dtls : other;
    dissector(ctx, at, end);
  };

export const dtlsFamily: Family = {
  udp: { 4433: dtls },
  short: { dtls: "DTLS" },
};
