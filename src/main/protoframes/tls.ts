/** The hellos of a TLS 1.3 session. Nothing is ever negotiated: keys and random bytes are filler. */

import { ascii, type Bytes, cat, counted, fill, hex, u8, u16 } from "./bytes.ts";
import { HOST } from "./plan.ts";

export const SNI = HOST;

const VERSION = hex("03 03");
const SESSION = fill(32, 0x5e55);

export const tlsRecord = (type: number, body: Bytes): Buffer =>
  cat(u8(type), VERSION, counted(2, body));

const message = (type: number, ...parts: readonly Bytes[]): Buffer =>
  cat(u8(type), counted(3, ...parts));

const handshake = (type: number, ...parts: readonly Bytes[]): Buffer =>
  tlsRecord(22, message(type, ...parts));

export const extension = (type: number, body: Bytes): Buffer => cat(u16(type), counted(2, body));

/** An X25519 public key. */
const keyShare = (seed: number): Buffer => cat(u16(0x001d), counted(2, fill(32, seed)));

const CURVES = extension(10, counted(2, hex("001D 0017")));
const SIGNATURES = extension(13, counted(2, hex("0403 0804 0401")));
/** What the client can do in every version. */
export const ABILITIES = [CURVES, SIGNATURES];

interface Offer {
  readonly session: Bytes;
  readonly suites: string;
  /** What may be spoken inside. */
  readonly protocols: readonly string[];
  readonly versions: string;
  readonly more?: Bytes;
}

/** A ClientHello as it stands in a record, or in QUIC, which has none. */
export const offer = ({ session, suites, protocols, versions, more = [] }: Offer): Buffer =>
  message(
    1,
    VERSION,
    fill(32, 0xc11e),
    counted(1, session),
    counted(2, hex(suites)),
    counted(1, [0]),
    counted(
      2,
      extension(0, counted(2, u8(0), counted(2, ascii(SNI)))),
      ...ABILITIES,
      extension(16, counted(2, ...protocols.map((name) => counted(1, ascii(name))))),
      extension(43, counted(1, hex(versions))),
      extension(45, counted(1, [1])),
      extension(51, counted(2, keyShare(0xc4e7))),
      more,
    ),
  );

export const clientHello = (): Buffer =>
  tlsRecord(
    22,
    offer({
      session: SESSION,
      // AES-128-GCM, AES-256-GCM and ChaCha20, then what an older server would take.
      suites: "1301 1302 1303 C02B C02F",
      protocols: ["h2", "http/1.1"],
      versions: "0304 0303",
    }),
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
