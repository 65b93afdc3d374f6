import { crcModbus } from "../../../../core/shared/frame/crc16.ts";
import { isAnswer } from "../application.ts";
import { be16, type Names } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import { type Family, sets } from "../sets.ts";
import { crcField } from "./fields.ts";
import { hasReference } from "./modbus.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Modbus as on serial lines, in TCP: the Modbus over Serial Line Specification.
//
//  Message  unit 1 | function 1 | … | CRC 2, least significant byte first
//  Request  reference 2 | count 2 | …

const PORT = 1502;
const CRC = 2;
const SHORTEST = 4;

const FUNCTION: Names = new Map([
  [3, "Read Holding Registers"],
  [4, "Read Input Registers"],
  [6, "Write Single Register"],
  [16, "Write Multiple Registers"],
]);

const HEAD: readonly SpecRow[] = [
  ["unit", "Unit ID", 1],
  ["fc", "Function Code", 1, "u", { map: FUNCTION }],
];

const REFERENCE: readonly SpecRow[] = [
  ["ref", "Reference Number", 2],
  ["count", "Word Count", 2],
];

/**
 * How long the messages of the functions are, with their CRC: a size, and where a byte stands that
 * counts further ones. Requests and answers differ.
 */
const SIZES: readonly (readonly [codes: readonly number[], size: number, countAt?: number])[] = [
  [[1, 2, 3, 4, 5, 6, 8, 11, 15, 16], 8],
  [[1, 2, 3, 4, 12, 17, 20, 21, 23], 5, 2],
  [[7, 11, 12, 17], 4],
  [[7], 5],
  [[15, 16], 9, 6],
  [[22], 10],
  [[23], 13, 10],
];
/** These write several values, and their answers say which. */
const WRITES: readonly number[] = [15, 16];
const EXCEPTION = 0x80;
const EXCEPTION_SIZE = 5;

/** Whether the region is as long as the function in its second byte demands. */
function isMessage(f: Uint8Array, at: number, end: number): boolean {
  const code = f[at + 1] ?? 0;
  if (code & EXCEPTION) {
    return end - at === EXCEPTION_SIZE;
  }
  return SIZES.some(([codes, size, countAt]) => {
    const more = countAt === undefined ? 0 : (f[at + countAt] ?? 0);
    return codes.includes(code) && end - at === size + more;
  });
}

const TCP_HEADER = 6;
const TCP_PORT = 502;

/** Whether the region is messages with the header that Modbus has over TCP: many devices send them. */
function haveHeaders(f: Uint8Array, at: number, end: number): boolean {
  let o = at;
  while (o + TCP_HEADER < end && be16(f, o + 2) === 0 && be16(f, o + 4) > 2) {
    o += TCP_HEADER + be16(f, o + 4);
  }
  return o === end;
}

const modbusRtu: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const modbusTcp = sets.protocols.tcp[TCP_PORT];
  const right = crcModbus(f, at, end) === 0;
  if (modbusTcp && !right && haveHeaders(f, at, end)) {
    modbusTcp(ctx, at, end);
    return;
  }
  // No length says where the message ends. If the segment has no checksum to write, it is not all
  // there, and neither are these its last bytes.
  const whole = ctx.layers.at(-1)?.children.some(({ fix }) => fix) ?? false;
  const answer = isAnswer(ctx, PORT);
  const made = push(ctx, layer("mbrtu", "Modbus RTU (over TCP)", at, end - at));
  const crc = whole ? end - CRC : end;
  let o = readSpec(f, made, at, crc, HEAD);
  const writes = WRITES.includes(f[at + 1] ?? 0);
  if (writes || hasReference(f, at + 1, crc, answer)) {
    o = readSpec(f, made, o, crc, REFERENCE);
  }
  if (o < crc) {
    made.children.push(data(f, o, crc));
  }
  if (whole && end - at >= SHORTEST) {
    const sum = crcField("crc", "CRC-16", f, crc, at, crc, crcModbus, true);
    // Written over anything else, it would destroy its last two bytes.
    sum.fix = right || isMessage(f, at, end) ? sum.fix : undefined;
    made.children.push(sum);
  }
};

export const modbusRtuFamily: Family = {
  tcp: { [PORT]: modbusRtu },
  short: { mbrtu: "Modbus RTU" },
};
