import { createCipheriv, createHmac } from "node:crypto";
import {
  ascii,
  type Bytes,
  cat,
  counted,
  extension,
  hex,
  offer,
  overUdp,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

const DESTINATION = hex("4B56 0000 0000 0001");
const SOURCE = hex("4B56 0000 0000 0002");

/** The datagram's least length: a server that answers more than it was asked would help attacks. */
const SHORTEST = 1200;
const NUMBER = 4;
const TAG = 16;

const hmac = (key: Bytes, data: Bytes): Buffer =>
  createHmac("sha256", cat(key)).update(cat(data)).digest();

/** What version 1 makes of a secret; every length here is that of one hash at most. */
const derived = (secret: Buffer, label: string, length: number): Buffer =>
  hmac(secret, cat(u16(length), counted(1, ascii(`tls13 ${label}`)), [0], [1])).subarray(0, length);

/** Everybody who sees the first packet can make its keys, and Wireshark does. */
function keys(): { key: Buffer; iv: Buffer; mask: Buffer } {
  const initial = hmac(hex("38762CF7F55934B34D179AE6A4C80CADCCBB7F0A"), DESTINATION);
  const client = derived(initial, "client in", 32);
  return {
    key: derived(client, "quic key", 16),
    iv: derived(client, "quic iv", 12),
    mask: derived(client, "quic hp", 16),
  };
}

/** A length that takes two bytes. */
const long = (value: number): Buffer => u16(0x4000 | value);

/** Its own connection ID, and how much it takes before it must agree to more. */
const PARAMETERS = cat(
  [0x0f],
  counted(1, SOURCE),
  hex("04 04 80100000  05 04 80040000  08 02 4064"),
);

/** The client's hello in a frame for handshakes, from its first byte on. */
function handshake(): Buffer {
  const hello = offer({
    session: [],
    suites: "1301 1302 1303",
    protocols: ["h3"],
    versions: "0304",
    more: extension(57, PARAMETERS),
  });
  return cat([0x06, 0], long(hello.length), hello);
}

function initial(): Buffer {
  const { key, iv, mask } = keys();
  const start = cat([0xc3], u32(1), counted(1, DESTINATION), counted(1, SOURCE), [0]);
  const rest = SHORTEST - start.length - 2;
  // The packet's number is 0, so it changes nothing in the vector.
  const header = cat(start, long(rest), u32(0));
  const cipher = createCipheriv("aes-128-gcm", key, iv).setAAD(header);
  const payload = Buffer.alloc(rest - NUMBER - TAG);
  handshake().copy(payload);
  const sealed = cat(cipher.update(payload), cipher.final(), cipher.getAuthTag());
  const cover = createCipheriv("aes-128-ecb", mask, null).update(sealed.subarray(0, 16));
  header[0] = 0xc3 ^ ((cover[0] ?? 0) & 0x0f);
  for (let i = 0; i < NUMBER; i++) header[header.length - NUMBER + i] = cover[i + 1] ?? 0;
  return cat(header, sealed);
}

export const QUIC: readonly Template[] = [
  { id: "quic", name: "QUIC initial with client hello", build: () => overUdp(443, initial()) },
];
