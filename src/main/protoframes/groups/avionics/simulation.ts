import {
  ascii,
  CLIENT,
  cat,
  fill,
  IP,
  layout,
  MAC,
  overUdp,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const single = (...values: readonly number[]): Buffer => {
  const bytes = Buffer.alloc(4 * values.length);
  for (const [i, value] of values.entries()) bytes.writeFloatBE(value, 4 * i);
  return bytes;
};

const double = (...values: readonly number[]): Buffer => {
  const bytes = Buffer.alloc(8 * values.length);
  for (const [i, value] of values.entries()) bytes.writeDoubleBE(value, 8 * i);
  return bytes;
};

/** A fixed-wing aircraft that flies north, 10 km above where the equator meets Greenwich. */
const entityState = (): Buffer =>
  layout({
    version: 7,
    exercise: 1,
    type: 1,
    family: 1,
    time: u32(1),
    length: u16(144),
    status: 0,
    padding: 0,
    site: u16(1),
    application: u16(1),
    entity: u16(1),
    force: 1,
    parts: 0,
    kind: [1, 2],
    country: u16(0),
    category: [1, 0, 0, 0],
    otherKind: Buffer.alloc(8),
    velocity: single(0, 0, 250),
    place: double(6_388_137, 0, 0),
    attitude: single(0, -Math.PI / 2, 0),
    appearance: u32(0),
    // It flies straight on until the next message.
    deadReckoning: cat([2], Buffer.alloc(39)),
    marking: cat([1], ascii("TEST-1".padEnd(11, "\0"))),
    capabilities: u32(0),
  });

/** Types from 2000 on are a vehicle's own. */
const wrapped = (): Buffer =>
  layout({
    reserved: u16(0),
    length: u16(16),
    source: u32(0x4b560001),
    destination: u32(0x4b560002),
    type: u16(2000),
    properties: u16(0),
    message: fill(16, 0x4586),
  });

export const SIMULATION: readonly Template[] = [
  {
    id: "dis",
    name: "DIS entity state",
    build: () => udpFrame(CLIENT, { mac: MAC.bcast, ip: IP.bcast }, 3000, 3000, entityState()),
  },
  { id: "stanag", name: "STANAG 4586 message", build: () => overUdp(4586, wrapped(), 4586) },
];
