import { be16, type Names } from "../bytes.ts";
import { type Dissector, layer, push } from "../nodes.ts";
import { type Family, sets } from "../sets.ts";
import { crcModbus } from "./crc16.ts";
import { crcField } from "./fields.ts";
import { readSpec, type SpecRow } from "./readers.ts";

//  unit 1 | function 1 | reference 2 | count 2 | … | CRC 2, little-endian

const CRC = 2;
const SHORTEST = 4;

const FUNCTION: Names = new Map([
  [3, "Read Holding Registers"],
  [4, "Read Input Registers"],
  [6, "Write Single Register"],
  [16, "Write Multiple Registers"],
]);

const ROWS: readonly SpecRow[] = [
  ["unit", "Unit ID", 1],
  ["fc", "Function Code", 1, "u", { map: FUNCTION }],
  ["ref", "Reference Number", 2],
  ["count", "Word Count", 2],
];

const TCP_HEADER = 6;
const TCP_PORT = 502;

/**
 * Whether the message has the header that Modbus has over TCP, as many devices send it on this port
 * too: a CRC written there would destroy its last two bytes.
 */
function hasHeader(f: Uint8Array, at: number, end: number): boolean {
  const length = be16(f, at + 4);
  const counted = length > 2 && length === end - at - TCP_HEADER && be16(f, at + 2) === 0;
  return counted && crcModbus(f, at, end) !== 0;
}

const modbusRtu: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const modbusTcp = sets.protocols.tcp[TCP_PORT];
  if (modbusTcp && hasHeader(f, at, end)) {
    modbusTcp(ctx, at, end);
    return;
  }
  // No length says where the message ends. If the segment has no checksum to write, it is not all
  // there, and neither are these its last bytes.
  const whole = ctx.layers.at(-1)?.children.some(({ fix }) => fix) ?? false;
  const made = push(ctx, layer("mbrtu", "Modbus RTU (over TCP)", at, end - at));
  const crc = whole ? end - CRC : end;
  readSpec(f, made, at, crc, ROWS);
  if (whole && end - at >= SHORTEST) {
    made.children.push(crcField("crc", "CRC-16", f, crc, at, crc, crcModbus, true));
  }
};

export const modbusRtuFamily: Family = {
  tcp: { 1502: modbusRtu },
  short: { mbrtu: "Modbus RTU" },
};
