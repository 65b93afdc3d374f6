/** ASN.1 in its basic encoding, which network management and substations speak. */

import { ascii, type Bytes, cat, u16, u32 } from "./bytes.ts";

export function ber(tag: number, ...parts: readonly Bytes[]): Buffer {
  const value = cat(...parts);
  const { length } = value;
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : cat([0x82], u16(length));
  return cat([tag], size, value);
}

/** The fewest bytes that hold a number from 0 on and its sign. */
function intBytes(value: number): Buffer {
  const bytes = cat([0], u32(value));
  const first = bytes.findIndex((byte, i) => i === 4 || byte !== 0 || (bytes[i + 1] ?? 0) >= 0x80);
  return bytes.subarray(first);
}

export const berInt = (value: number, tag = 0x02): Buffer => ber(tag, intBytes(value));

export const berText = (value: string, tag = 0x04): Buffer => ber(tag, ascii(value));

/** An object's name, dotted; of each number seven bits to a byte. */
export function oid(dotted: string): Buffer {
  const [first = 0, second = 0, ...rest] = dotted.split(".").map(Number);
  const sevens = (number: number): number[] =>
    number < 0x80 ? [number] : [...sevens(number >> 7).map((byte) => byte | 0x80), number & 0x7f];
  return ber(0x06, [first * 40 + second, ...rest.flatMap(sevens)]);
}
