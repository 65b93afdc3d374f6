import {
  ascii,
  type Bytes,
  CLIENT,
  cat,
  conversation,
  eth,
  fill,
  hex,
  IP,
  layout,
  le16,
  MAC,
  overTcp,
  overUdp,
  pad60,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const PORT = 13400;
const TESTER = u16(0x0e80);
const CAR = u16(0x1001);
/** A vehicle's number as long as a real one, of letters that no maker has. */
const VIN = ascii("TEST0000000000001");

const doip = (type: number, body: Bytes): Buffer =>
  cat([2, 0xfd], u16(type), u32(body.length), body);

/** The car tells who it is and that nothing more is to be done. */
const announcement = (): Buffer =>
  layout({ vin: VIN, address: CAR, entity: MAC.client, group: MAC.client, ready: 0 });

const diagnostic = (from: Buffer, to: Buffer, message: Bytes): Buffer =>
  doip(0x8001, cat(from, to, message));

const READ = 0x22;
const ANSWER = 0x40;
const VIN_NUMBER = u16(0xf190);

const XCP_CONNECT = cat(le16(2), le16(0), [0xff, 0]);

const EVERYBODY = { mac: MAC.bcast, ip: IP.bcast };

/** A charging car looks for the station at the other end of its cable. */
const slac = (): Buffer =>
  layout({
    version: 1,
    type: hex("6460"),
    fragments: u16(0),
    application: 0,
    security: 0,
    run: fill(8, 0x51ac),
  });

export const DIAGNOSTICS: readonly Template[] = [
  {
    id: "doip-identify",
    name: "DoIP vehicle identification request",
    build: () => udpFrame(CLIENT, EVERYBODY, 49152, PORT, doip(1, [])),
  },
  {
    id: "doip-announce",
    name: "DoIP vehicle announcement",
    build: () => udpFrame(CLIENT, EVERYBODY, PORT, PORT, doip(4, announcement())),
  },
  {
    id: "doip",
    name: "DoIP routing activation",
    build: () => overTcp(PORT, doip(5, cat(TESTER, [0], u32(0)))),
  },
  {
    id: "uds",
    name: "UDS session control over DoIP",
    build: () => overTcp(PORT, diagnostic(TESTER, CAR, [0x10, 3]), 49153),
  },
  {
    id: "uds-read",
    name: "UDS read of the VIN over DoIP",
    build: () => overTcp(PORT, diagnostic(TESTER, CAR, cat([READ], VIN_NUMBER)), 49154),
  },
  {
    id: "uds-answer",
    name: "UDS answer with the VIN over DoIP",
    build: () =>
      conversation(49155, PORT).seg(
        false,
        "PA",
        diagnostic(CAR, TESTER, cat([READ | ANSWER], VIN_NUMBER, VIN)),
      ),
  },
  { id: "xcp", name: "XCP connect", build: () => overUdp(5555, XCP_CONNECT) },
];

export const CHARGING: readonly Template[] = [
  {
    id: "homeplug",
    name: "HomePlug AV, SLAC request of a charging car",
    build: () => pad60(cat(eth(MAC.bcast, MAC.client, 0x88e1), slac())),
  },
];
