import {
  ascii,
  type Bytes,
  cat,
  counted,
  eth,
  fill,
  hex,
  layout,
  MAC,
  measured,
  pad60,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

const PORT_ACCESS = hex("01 80 C2 00 00 03");

const eapol = (from: Bytes, version: number, type: number, body: Bytes): Buffer =>
  pad60(cat(eth(PORT_ACCESS, from, 0x888e), [version, type], counted(2, body)));

const REQUEST = 1;
const RESPONSE = 2;
const IDENTITY = 1;

const eap = (code: number, text: string): Buffer =>
  measured((length) =>
    layout({ code, id: 1, length: u16(length), type: IDENTITY, text: ascii(text) }),
  );

/** A secure channel: the station and its port. */
const CHANNEL = cat(MAC.client, u16(1));
const CHECK_VALUE = 16;

/** The first message of a key server, which has heard of nobody yet. */
const keyAgreement = (): Buffer =>
  layout({
    version: 1,
    priority: 16,
    // Key server, wants MACsec, with integrity and confidentiality; 44 bytes follow.
    flagsAndLength: u16(0xe02c),
    channel: CHANNEL,
    member: fill(12, 0x3ca),
    message: u32(1),
    algorithm: hex("0080C201"),
    keyName: fill(16, 0xca4),
    checkValue: fill(CHECK_VALUE, 0x1c5),
  });

/** Encrypted, with its channel named. */
const macsec = (): Buffer =>
  layout({
    flags: 0x2c,
    shortLength: 0,
    packet: u32(1),
    channel: CHANNEL,
    secured: fill(64, 0x5ec),
    checkValue: fill(CHECK_VALUE, 0x1c6),
  });

export const PORT_ACCESS_CONTROL: readonly Template[] = [
  { id: "eapol-start", name: "EAPoL start (802.1X)", build: () => eapol(MAC.client, 2, 1, []) },
  {
    id: "eap-request",
    name: "EAP identity request (802.1X)",
    build: () => eapol(MAC.router, 2, 0, eap(REQUEST, "")),
  },
  {
    id: "eap-response",
    name: "EAP identity response (802.1X)",
    build: () => eapol(MAC.client, 2, 0, eap(RESPONSE, "tester")),
  },
  {
    id: "mka",
    name: "MACsec key agreement (802.1X)",
    build: () => eapol(MAC.client, 3, 5, keyAgreement()),
  },
  {
    id: "macsec",
    name: "MACsec (802.1AE)",
    build: () => cat(eth(MAC.server, MAC.client, 0x88e5), macsec()),
  },
];
