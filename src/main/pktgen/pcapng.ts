/** Writes generator frames as a capture file, as they would appear on the wire. */

import type { GeneratorFrame } from "../../core/shared/generatorframe.ts";
import {
  BYTE_ORDER_MAGIC,
  ENHANCED_PACKET,
  INTERFACE_DESCRIPTION,
  SECTION_HEADER,
  SHORTEST_BLOCK,
} from "../../core/shared/pcapng.ts";
import { withoutFcs } from "./frame.ts";

type Row = Pick<GeneratorFrame, "data"> &
  Partial<Pick<GeneratorFrame, "tsNs" | "port" | "preamble">>;

const ETHERNET = 1;
const SNAP_LENGTH = 262144;
const IF_NAME = 2;
const IF_TSRESOL = 9;

export function pcapngWrite(rows: readonly Row[]): Buffer {
  const bothPorts = rows.some(({ port }) => port === 1);
  const names = bothPorts ? ["port A", "port B"] : ["Kelvane generator"];
  return Buffer.concat([
    // Version 1.0, and a section length that is not given.
    block(SECTION_HEADER, u32(BYTE_ORDER_MAGIC), u16(1, 0), u32(0xffffffff, 0xffffffff)),
    ...names.map((name) =>
      block(
        INTERFACE_DESCRIPTION,
        u16(ETHERNET, 0),
        u32(SNAP_LENGTH),
        option(IF_NAME, Buffer.from(name)),
        option(IF_TSRESOL, Buffer.of(9)),
        u32(0),
      ),
    ),
    ...rows.map(packet),
  ]);
}

function packet({ data, tsNs = 0n, port = 0, preamble = 0 }: Row): Buffer {
  // The format has no place for a preamble.
  const bytes = preamble > 0 ? withoutFcs(data.subarray(preamble)) : data;
  const high = Number(BigInt.asUintN(32, tsNs >> 32n));
  const low = Number(BigInt.asUintN(32, tsNs));
  return block(ENHANCED_PACKET, u32(port, high, low, bytes.length, bytes.length), padded(bytes));
}

function block(type: number, ...body: Buffer[]): Buffer {
  const length = u32(SHORTEST_BLOCK + body.reduce((sum, part) => sum + part.length, 0));
  return Buffer.concat([u32(type), length, ...body, length]);
}

const option = (code: number, value: Buffer) =>
  Buffer.concat([u16(code, value.length), padded(value)]);

const padded = (bytes: Uint8Array) => Buffer.concat([bytes], Math.ceil(bytes.length / 4) * 4);

function u16(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 2);
  for (const [index, value] of values.entries()) bytes.writeUInt16LE(value, index * 2);
  return bytes;
}

function u32(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  for (const [index, value] of values.entries()) bytes.writeUInt32LE(value, index * 4);
  return bytes;
}
