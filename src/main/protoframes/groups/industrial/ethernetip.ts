import {
  type Bytes,
  CLIENT,
  cat,
  eth,
  hex,
  ip4b,
  layout,
  le16,
  le32,
  MAC,
  overTcp,
  overUdp,
  type Template,
  u32,
} from "../../prim.ts";

const PORT = 44818;

const encapsulated = (command: number, session: number, data: Bytes): Buffer =>
  layout({
    command: le16(command),
    length: le16(data.length),
    session: le32(session),
    status: le32(0),
    context: Buffer.alloc(8),
    options: le32(0),
    data,
  });

const item = (type: number, data: Bytes): Buffer => cat(le16(type), le16(data.length), data);

const NO_ADDRESS = item(0, []);

/** All attributes of the first identity object: class 1, instance 1. */
const IDENTITY = hex("01 02 20 01 24 01");

/** Interface 0 is CIP, and the answer may take ten seconds. */
const unconnected = (): Buffer => cat(le32(0), le16(10), le16(2), NO_ADDRESS, item(0xb2, IDENTITY));

const CONNECTION = le32(0x4b560001);

const io = (): Buffer =>
  cat(le16(2), item(0x8002, cat(CONNECTION, le32(1))), item(0xb1, cat(le16(1), Buffer.alloc(16))));

/** The ring's supervisor, every 400 microseconds; who misses it for 1960 takes the ring for broken. */
const beacon = (): Buffer =>
  layout({
    subtype: 2,
    version: 1,
    beacon: 1,
    port: 1,
    supervisor: ip4b(CLIENT.ip),
    sequence: u32(1),
    normal: 1,
    precedence: 0,
    interval: u32(400),
    timeout: u32(1960),
    reserved: Buffer.alloc(20),
  });

export const ETHERNET_IP: readonly Template[] = [
  {
    id: "enip",
    name: "EtherNet/IP register session",
    build: () => overTcp(PORT, encapsulated(0x65, 0, cat(le16(1), le16(0)))),
  },
  {
    id: "enip-list",
    name: "EtherNet/IP list identity",
    build: () => overTcp(PORT, encapsulated(0x63, 0, []), 49153),
  },
  {
    id: "enip-read",
    name: "EtherNet/IP read of a device's identity (CIP)",
    build: () => overTcp(PORT, encapsulated(0x6f, 1, unconnected()), 49154),
  },
  { id: "cip-io", name: "CIP I/O data", build: () => overUdp(2222, io(), 2222) },
  {
    id: "dlr",
    name: "DLR beacon",
    build: () =>
      cat(eth(hex("01 21 6C 00 00 01"), MAC.client, 0x80e1, [{ vid: 0, pcp: 7 }]), beacon()),
  },
];
