/** The hellos of a TLS 1.3 session. Nothing is ever negotiated: keys and random bytes are filler. */

import { ascii, type Bytes, cat, counted, fill, hex, u8, u16 } from "./bytes.ts";
import { HOST } from "./plan.ts";

export const SNI = HOST;

const VERSION = hex("03 03");
const SESSION = fill(32, 0x5e55);

export const tlsRecord = (type: number, body: Bytes): Buffer =>
  cat(u8(type), VERSION, counted(2, body));

const handshake = (type: number, ...parts: readonly Bytes[]): Buffer =>
  tlsRecord(22, cat(u8(type), counted(3, ...parts)));

const extension = (type: number, body: Bytes): Buffer => cat(u16(type), counted(2, body));

/** An X25519 public key. */
const keyShare = (seed: number): Buffer => cat(u16(0x001d), counted(2, fill(32, seed)));

export const clientHello = (): Buffer =>
  handshake(
    1,
    VERSION,
    fill(32, 0xc11e),
    counted(1, SESSION),
    // AES-128-GCM, AES-256-GCM and ChaCha20, then what an older server would take.
    counted(2, hex("1301 1302 1303 C02B C02F")),
    counted(1, [0]),
    counted(
      2,
      extension(0, counted(2, u8(0), counted(2, ascii(SNI)))),
      extension(10, counted(2, hex("001D 0017"))),
      extension(13, counted(2, hex("0403 0804 0401"))),
      extension(16, counted(2, counted(1, ascii("h2")), counted(1, ascii("http/1.1")))),
      extension(43, counted(1, hex("0304 0303"))),
      extension(45, counted(1, [1])),
      extension(51, counted(2, keyShare(0xc4e7))),
    ),
  );

export const serverHello = (): Buffer =>
  handshake(
    2,
    VERSION,
    fill(32, 0x5e11),
    counted(1, SESSION),
    hex("1301 00"),
    counted(2, extension(43, hex("0304")), extension(51, keyShare(0x54e7))),
  );

/** What the session carries once it is encrypted. */
export const appData = (length: number, seed: number): Buffer => tlsRecord(23, fill(length, seed));
