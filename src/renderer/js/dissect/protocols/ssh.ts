/*
 * Tells three kinds of SSH payload apart by their first bytes: the greeting in text, packets still
 * in the clear, and encrypted data. No state is kept between frames, so whether a packet is
 * encrypted is judged from its length alone. A key exchange is opened further into its cookie and
 * ten lists of names.
 */
import { be32, type Names, nameOf, txt } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { bytesField, tfield } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { textLines } from "./textlines.ts";

// Secure Shell: RFC 4253.
//
//  Greeting      "SSH-" | text …, CR and LF
//  Packet        length 4 | padding length 1 | message 1 | … | padding …
//  Key exchange  cookie 16 | ten lists of names: length 4, text … | first packet follows 1 |
//                reserved 4

const KEY_EXCHANGE = 20;
/** No packet is longer. Once the keys are in use, the length is encrypted like all else. */
const LONGEST = 35_000;
/**
 * Six bytes come before the cookie: length 4, padding length 1, message code 1. Its 16 bytes put
 * the lists at 22, and 26 leaves room for the length of the first one.
 */
const COOKIE_AT = 6;
const LISTS_AT = 22;
const SHORTEST = 26;

const MESSAGE: Names = new Map([
  [KEY_EXCHANGE, "Key Exchange Init"],
  [21, "New Keys"],
]);

/**
 * The packet length does not count its own four bytes, so the range starts behind them.
 */
const HEAD: readonly SpecRow[] = [
  ["plen", "Packet Length", 4, "u", { len: (at, _f, n) => [at + 4, at + 4 + n] }],
  ["padlen", "Padding Length", 1],
  ["code", "Message Code", 1, "u", { map: MESSAGE }],
];

const LISTS = [
  "kex_algorithms",
  "server_host_key_algorithms",
  "encryption_algorithms_client_to_server",
  "encryption_algorithms_server_to_client",
  "mac_algorithms_client_to_server",
  "mac_algorithms_server_to_client",
  "compression_algorithms_client_to_server",
  "compression_algorithms_server_to_client",
  "languages_client_to_server",
  "languages_server_to_client",
];

function keyExchange(f: Uint8Array, parent: FrameNode, at: number, end: number): void {
  const cookie = bytesField("cookie", "Cookie", f, at + COOKIE_AT, at + LISTS_AT);
  parent.children.push(cookie);
  let o = at + LISTS_AT;
  for (const name of LISTS) {
    if (o + 4 > end) {
      return;
    }
    const length = be32(f, o);
    const from = o + 4;
    const counted = field(`${name}_len`, `${name} length`, length, o, 4);
    parent.children.push(
      lenOf(counted, "be32", from, from + length),
      tfield(name, name, f, from, Math.min(from + length, end)),
    );
    // Left uncut on purpose: after a list that runs past the end, o lies beyond it too, and the
    // next turn returns instead of reading a length from the wrong place.
    o = from + length;
  }
  if (o < end) {
    parent.children.push(data(f, o, end, "first_kex_packet_follows, reserved, padding"));
  }
}

const greeting = textLines("ssh", "SSH Protocol, version exchange");

const ssh: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // Must come first, for the letters "SSH-" read as a length are far above LONGEST and would pass
  // for encrypted data.
  if (txt(f, at, Math.min(at + 4, end)) === "SSH-") {
    greeting(ctx, at, end);
    return;
  }
  if (be32(f, at) > LONGEST) {
    const encrypted = push(ctx, layer("ssh", "SSH Protocol", at, end - at));
    encrypted.children.push(data(f, at, end, "Encrypted data"));
    return;
  }
  const code = f[at + 5] ?? 0;
  // Only the key exchange has its name in the title. Code 21 reads "message 21" there and gets its
  // name in the code field.
  const kind = code === KEY_EXCHANGE ? nameOf(MESSAGE, code) : `message ${code}`;
  const made = push(ctx, layer("ssh", `SSH Protocol, ${kind}`, at, end - at));
  readSpec(f, made, at, end, HEAD);
  if (code === KEY_EXCHANGE && end - at >= SHORTEST) {
    keyExchange(f, made, at, end);
  }
};

export const sshFamily: Family = {
  tcp: { 22: ssh },
  short: { ssh: "SSH" },
};
