import { createHash } from "node:crypto";
import {
  type Bytes,
  CLIENT,
  cat,
  echoRequest,
  fill,
  type Host,
  hex,
  ip4b,
  ipFrame,
  layout,
  measured,
  SERVER,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const INITIATOR = hex("4B56 0000 0000 0001");
const RESPONDER = Buffer.alloc(8);
const KEY_PORT = 500;
/** Where both sides go on once an address was translated between them. */
const NAT_PORT = 4500;

const SA = 33;
const KEY_EXCHANGE = 34;
const NONCE = 40;
const NOTIFY = 41;
const LAST = 0;

/** A part of a message, which says what the next one is. */
const part = (next: number, ...body: readonly Bytes[]): Buffer =>
  measured((length) => cat([next, 0], u16(length), ...body));

/** AES-GCM with 256 bits, HMAC-SHA-256, and the 256-bit random curve. */
const TRANSFORMS = [
  part(3, [1, 0], u16(20), hex("800E 0100")),
  part(3, [2, 0], u16(5)),
  part(LAST, [4, 0], u16(19)),
];

/** The other side compares it with where the message seems to come from, and finds translations. */
const addressHash = ({ ip }: Host, port: number): Buffer =>
  createHash("sha1")
    .update(cat(INITIATOR, RESPONDER, ip4b(ip), u16(port)))
    .digest();

const start = (port: number): Buffer =>
  measured((length) =>
    layout({
      initiator: INITIATOR,
      responder: RESPONDER,
      next: SA,
      version: 0x20,
      exchange: 34,
      fromInitiator: 0x08,
      message: u32(0),
      length: u32(length),
      proposals: part(KEY_EXCHANGE, part(LAST, [1, 1, 0, TRANSFORMS.length], ...TRANSFORMS)),
      key: part(NONCE, u16(19), u16(0), fill(64, 0x1ce)),
      nonce: part(NOTIFY, fill(32, 0x40ce)),
      source: part(NOTIFY, [0, 0], u16(16388), addressHash(CLIENT, port)),
      destination: part(LAST, [0, 0], u16(16389), addressHash(SERVER, port)),
    }),
  );

/** The first packet of a security association. */
const esp = (association: number): Buffer => cat(u32(association), u32(1), fill(96, 0xe5b));

const AUTHENTICATED = 51;

const ah = (payload: Bytes): Buffer =>
  layout({
    icmp: 1,
    words: 4,
    reserved: u16(0),
    association: u32(0x4b560003),
    sequence: u32(1),
    checkValue: fill(12, 0xa4),
    payload,
  });

const between = (port: number, payload: Bytes): Buffer =>
  udpFrame(CLIENT, SERVER, port, port, payload);

export const IPSEC: readonly Template[] = [
  { id: "ike", name: "IKEv2 SA_INIT", build: () => between(KEY_PORT, start(KEY_PORT)) },
  {
    id: "ike-nat",
    name: "IKEv2 SA_INIT over NAT-T",
    // Four zero bytes, as no ESP packet begins.
    build: () => between(NAT_PORT, cat(u32(0), start(NAT_PORT))),
  },
  { id: "natt", name: "NAT-T keepalive", build: () => between(NAT_PORT, [0xff]) },
  { id: "esp", name: "ESP", build: () => ipFrame(CLIENT, SERVER, 50, esp(0x4b560001)) },
  { id: "esp-udp", name: "ESP over NAT-T", build: () => between(NAT_PORT, esp(0x4b560002)) },
  {
    id: "ah",
    name: "AH + ICMP echo request",
    build: () => ipFrame(CLIENT, SERVER, AUTHENTICATED, ah(echoRequest(0x0abc))),
  },
];
