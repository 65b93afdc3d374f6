import {
  type Bytes,
  cat,
  counted,
  eth,
  layout,
  MAC,
  overUdp,
  pad60,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

const CAN = 1;
const CAN_BRIEF = 2;
const LIN = 3;

const FIRST_BUS = 1;
const TIME_VALID = 0x20;
const TIME = cat(u32(0), u32(1_000_000));
const DATA = Buffer.alloc(8);

/** One message of a bus, whose length counts words of 4 bytes, its own two included. */
const busMessage = (type: number, ...parts: readonly Bytes[]): Buffer => {
  const body = cat(...parts);
  return cat(u16(type * 0x200 + (2 + body.length) / 4), body);
};

/** A control stream without a time of its own. */
const control = (message: Buffer): Buffer =>
  pad60(
    cat(
      eth(MAC.server, MAC.client, 0x22f0),
      layout({
        type: 0x82,
        length: u16(0x8000 | message.length),
        sequence: 0,
        stream: cat(MAC.client, u16(1)),
        message,
      }),
    ),
  );

/** A CAN frame with a standard identifier. */
const frame = (id: number, data: Bytes): Buffer => cat(u32(id), counted(1, data));

const cannelloni = (...frames: readonly Buffer[]): Buffer =>
  cat([2, 0, 1], u16(frames.length), ...frames);

const pdu = (id: number, data: Bytes): Buffer => cat(u32(id), u32(data.length), data);

export const BUSSES: readonly Template[] = [
  {
    id: "acf-can",
    name: "CAN in AVTP (ACF CAN)",
    build: () => control(busMessage(CAN, [TIME_VALID, FIRST_BUS], TIME, u32(0x123), DATA)),
  },
  {
    id: "acf-can-brief",
    name: "CAN in AVTP without time (ACF CAN Brief)",
    build: () => control(busMessage(CAN_BRIEF, [0, FIRST_BUS], u32(0x123), DATA)),
  },
  {
    id: "acf-lin",
    name: "LIN in AVTP (ACF LIN)",
    build: () => control(busMessage(LIN, [TIME_VALID | FIRST_BUS, 0x21], TIME, DATA)),
  },
  {
    id: "cannelloni",
    name: "CAN over UDP (cannelloni)",
    build: () => overUdp(20000, cannelloni(frame(0x123, DATA), frame(0x124, DATA))),
  },
  {
    id: "autosar-pdu",
    name: "AUTOSAR PDUs over UDP",
    build: () => overUdp(60000, cat(pdu(0x10, DATA), pdu(0x20, DATA))),
  },
];
