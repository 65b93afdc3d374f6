import {
  type Bytes,
  CLIENT,
  cat,
  hex,
  IP,
  ip4b,
  layout,
  listeners,
  MAC,
  measured,
  overTcp,
  overUdp,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const BACNET = 47808;
const BROADCAST = 0x0b;
const UNICAST = 0x0a;

const bacnet = (way: number, message: Buffer): Buffer =>
  measured((length) => cat([0x81, way], u16(length), message));

/** Every device of every network is to tell its number. */
const WHO_IS = cat(hex("01 20 FFFF 00 FF"), hex("10 08"));

/** The name of device 1, which is one of its own properties. */
const READ_NAME = cat(hex("01 04"), hex("02 05 01 0C"), hex("0C 02000001"), hex("19 4D"));

const KNX = 3671;

const knx = (service: number, ...parts: readonly Bytes[]): Buffer =>
  measured((length) => cat([6, 0x10], u16(service), u16(length), ...parts));

const ENDPOINT = cat([8, 1], ip4b(IP.client), u16(KNX));

/** Through the first tunnel, the light of group 1/2/3 is switched on. */
const SWITCH_ON = layout({
  tunnel: [4, 1, 0, 0],
  request: 0x11,
  additional: 0,
  control: hex("BC E0"),
  source: hex("0000"),
  group: hex("0A03"),
  length: 1,
  write: hex("00 81"),
});

/** A message of one station to all others of its domain. */
const lon = (): Buffer =>
  measured((length) =>
    layout({
      length: u16(length),
      version: 1,
      data: 1,
      extended: 0,
      flags: 0,
      vendor: u16(0),
      session: u32(1),
      sequence: u32(1),
      time: u32(0),
      message: hex("01 30 01 82 02 00 0001"),
    }),
  );

const mbus = (content: readonly number[]): Buffer =>
  layout({
    start: 0x68,
    length: content.length,
    lengthAgain: content.length,
    startAgain: 0x68,
    content,
    sum: content.reduce((sum, byte) => sum + byte, 0) & 0xff,
    stop: 0x16,
  });

/** Meter 1 is to begin its answers anew. */
const RESET = [0x53, 1, 0x50];

export const BUILDING: readonly Template[] = [
  {
    id: "bacnet",
    name: "BACnet Who-Is",
    build: () =>
      udpFrame(CLIENT, { mac: MAC.bcast, ip: IP.bcast }, BACNET, BACNET, bacnet(BROADCAST, WHO_IS)),
  },
  {
    id: "bacnet-read",
    name: "BACnet read of a device's name",
    build: () => overUdp(BACNET, bacnet(UNICAST, READ_NAME), BACNET),
  },
  {
    id: "knx",
    name: "KNXnet/IP search request",
    build: () => udpFrame(CLIENT, listeners("224.0.23.12"), KNX, KNX, knx(0x0201, ENDPOINT)),
  },
  {
    id: "knx-write",
    name: "KNXnet/IP group write",
    build: () => overUdp(KNX, knx(0x0420, SWITCH_ON), KNX),
  },
  { id: "lon", name: "LonTalk over IP (CN/IP)", build: () => overUdp(1628, lon(), 1628) },
  { id: "mbus", name: "M-Bus reset of a meter", build: () => overTcp(10001, mbus(RESET)) },
];
