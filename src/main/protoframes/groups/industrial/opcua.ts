import {
  ascii,
  type Bytes,
  CLIENT,
  cat,
  eth,
  HOST,
  hex,
  layout,
  le16,
  le32,
  listeners,
  MAC,
  measured,
  overTcp,
  pad60,
  type Template,
  udpFrame,
} from "../../prim.ts";

const string = (value: string): Buffer => cat(le32(value.length), ascii(value));

const message = (type: string, body: Bytes): Buffer =>
  measured((length) => cat(ascii(type), le32(length), body));

const BUFFER = le32(65536);
const ANY_SIZE = le32(0);

const hello = (): Buffer =>
  layout({
    version: le32(0),
    receives: BUFFER,
    sends: BUFFER,
    mostBytes: ANY_SIZE,
    mostChunks: ANY_SIZE,
    url: string(`opc.tcp://${HOST}:4840`),
  });

const NONE = le32(0xffffffff);

/** A channel without encryption, for an hour. */
const openChannel = (): Buffer =>
  layout({
    channel: le32(0),
    policy: string("http://opcfoundation.org/UA/SecurityPolicy#None"),
    certificate: NONE,
    thumbprint: NONE,
    sequence: le32(1),
    request: le32(1),
    type: hex("01 00 BE01"),
    token: hex("00 00"),
    time: Buffer.alloc(8),
    handle: le32(1),
    diagnostics: le32(0),
    audit: NONE,
    hint: le32(10_000),
    more: hex("00 00 00"),
    version: le32(0),
    issue: le32(0),
    noSecurity: le32(1),
    nonce: NONE,
    lifetime: le32(3_600_000),
  });

const DOUBLE = 11;

function double(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeDoubleLE(value);
  return bytes;
}

/** One writer's set of one measured value. */
const published = (): Buffer =>
  layout({
    // Publisher, group and payload are named, the publisher by a number of two bytes.
    flags: 0xf1,
    moreFlags: 0x01,
    publisher: le16(1),
    groupFlags: 0x0f,
    group: le16(1),
    groupVersion: le32(1),
    messageNumber: le16(1),
    sequence: le16(1),
    writers: 1,
    writer: le16(1),
    valid: 0x01,
    fields: le16(1),
    type: DOUBLE,
    value: double(23.5),
  });

export const OPC_UA: readonly Template[] = [
  { id: "opcua", name: "OPC UA hello", build: () => overTcp(4840, message("HELF", hello())) },
  {
    id: "opcua-open",
    name: "OPC UA open secure channel",
    build: () => overTcp(4840, message("OPNF", openChannel()), 49153),
  },
  {
    id: "uadp",
    name: "OPC UA PubSub (UADP over Ethernet)",
    build: () => pad60(cat(eth(hex("01 00 5E 00 02 0E"), MAC.client, 0xb62c), published())),
  },
  {
    id: "uadp-udp",
    name: "OPC UA PubSub (UADP over UDP)",
    build: () => udpFrame(CLIENT, listeners("224.0.2.14"), 49152, 4840, published()),
  },
];
