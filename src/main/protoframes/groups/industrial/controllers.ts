import { layout, le16, overTcp, overUdp, type Template, u16 } from "../../prim.ts";

/** Ten words of data memory, from D100 on. */
const fins = (): Buffer =>
  layout({
    wantsAnswer: 0x80,
    reserved: 0,
    gateways: 2,
    destination: [0, 1, 0],
    source: [0, 2, 0],
    id: 1,
    read: u16(0x0101),
    dataMemory: 0x82,
    address: u16(100),
    bit: 0,
    count: u16(10),
  });

/** Ten registers from D100 on; the controller may take its time of four seconds. */
const slmp = (): Buffer => {
  const request = layout({
    quarters: le16(16),
    read: le16(0x0401),
    words: le16(0),
    first: [100, 0, 0],
    registers: 0xa8,
    count: le16(10),
  });
  return layout({
    request: u16(0x5000),
    network: 0,
    controller: 0xff,
    module: le16(0x03ff),
    station: 0,
    length: le16(request.length),
    message: request,
  });
};

/** A client's first message says nothing at all; the controller's answer begins with a 1. */
const SRTP_START = Buffer.alloc(56);

export const OTHER_CONTROLLERS: readonly Template[] = [
  { id: "fins", name: "FINS (Omron) memory read", build: () => overUdp(9600, fins(), 9600) },
  { id: "slmp", name: "SLMP (MELSEC) batch read", build: () => overTcp(5007, slmp()) },
  { id: "srtp", name: "GE SRTP start of a session", build: () => overTcp(18245, SRTP_START) },
];
