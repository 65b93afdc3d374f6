import {
  type Bytes,
  cat,
  counted,
  crcCcitt,
  crcDnp,
  hex,
  layout,
  le16,
  measured,
  NOW,
  overTcp,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

/** A message with its two numbers: what was sent before, and what was received. */
const iec104 = (...content: readonly Bytes[]): Buffer =>
  cat([0x68], counted(1, le16(0), le16(0), ...content));

/** All points of station 1 are to tell their state. */
const INTERROGATION = layout({
  type: 100,
  objects: 1,
  activation: le16(6),
  station: le16(1),
  address: [0, 0, 0],
  everything: 20,
});

const START = hex("68 04 07 00 00 00");

const withDnpSum = (block: Buffer): Buffer => cat(block, le16(crcDnp(block, 0, block.length)));

const BLOCK = 16;

/** From master 1 to outstation 10, in blocks that each have a sum. */
function dnp3(user: Buffer): Buffer {
  const blocks = [cat(hex("0564"), [5 + user.length, 0xc4], le16(10), le16(1))];
  for (let at = 0; at < user.length; at += BLOCK) blocks.push(user.subarray(at, at + BLOCK));
  return cat(...blocks.map(withDnpSum));
}

/** All that happened, by its three classes, and then how everything stands. */
const READ_ALL = hex("C0 C0 01  3C 02 06  3C 03 06  3C 04 06  3C 01 06");

const START_SENDING = 2;

const synchrophasor = (command: number): Buffer => {
  const message = measured((length) =>
    layout({
      sync: u16(0xaa41),
      // The sum comes on top.
      length: u16(length + 2),
      device: u16(1),
      seconds: u32(NOW),
      fraction: u32(0),
      command: u16(command),
    }),
  );
  return cat(message, u16(crcCcitt(message, 0, message.length)));
};

/** The meter's total of energy taken. */
const dlms = (): Buffer => {
  const request = layout({
    get: hex("C0 01 C1"),
    register: u16(3),
    energy: [1, 0, 1, 8, 0, 255],
    value: 2,
    selection: 0,
  });
  return cat(u16(1), u16(16), u16(1), u16(request.length), request);
};

export const TELECONTROL: readonly Template[] = [
  {
    id: "iec104",
    name: "IEC 104 interrogation (60870-5-104)",
    build: () => overTcp(2404, iec104(INTERROGATION)),
  },
  {
    id: "iec104-start",
    name: "IEC 104 start (60870-5-104)",
    build: () => overTcp(2404, START, 49153),
  },
  { id: "dnp3", name: "DNP3 read of all classes", build: () => overTcp(20000, dnp3(READ_ALL)) },
  {
    id: "synphasor",
    name: "Synchrophasor command to start sending (C37.118)",
    build: () => overTcp(4712, synchrophasor(START_SENDING)),
  },
  { id: "dlms", name: "DLMS/COSEM get of a meter's energy", build: () => overTcp(4059, dlms()) },
];
