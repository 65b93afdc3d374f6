/** Little-endian records laid out as tables: each field knows where it lies and how it reads. */

import { ipText, macText } from "../capture/convert.ts";

export type Field<Value> = (data: DataView, at: number) => Value;

type Layout = Record<string, Field<unknown>>;

export type Decoded<Fields extends Layout> = {
  -readonly [Name in keyof Fields]: ReturnType<Fields[Name]>;
};

export function decode<Fields extends Layout>(
  layout: Fields,
  data: DataView,
  at: number,
): Decoded<Fields> {
  const record: Record<string, unknown> = {};
  for (const name in layout) record[name] = layout[name]?.(data, at);
  return record as Decoded<Fields>;
}

export const u8 =
  (offset: number): Field<number> =>
  (data, at) =>
    data.getUint8(at + offset);

export const u16 =
  (offset: number): Field<number> =>
  (data, at) =>
    data.getUint16(at + offset, true);

export const u32 =
  (offset: number): Field<number> =>
  (data, at) =>
    data.getUint32(at + offset, true);

/** The nearest number: both halves are exact, so their sum is rounded once. */
export const u64 =
  (offset: number): Field<number> =>
  (data, at) =>
    data.getUint32(at + offset + 4, true) * 2 ** 32 + data.getUint32(at + offset, true);

export const bit =
  (offset: number, mask: number): Field<boolean> =>
  (data, at) =>
    (data.getUint8(at + offset) & mask) !== 0;

export const u16s = (offset: number, count: number): Field<number[]> => many(u16, 2, offset, count);

export const u32s = (offset: number, count: number): Field<number[]> => many(u32, 4, offset, count);

function many(
  kind: (offset: number) => Field<number>,
  width: number,
  offset: number,
  count: number,
): Field<number[]> {
  const fields = Array.from({ length: count }, (_, index) => kind(offset + index * width));
  return (data, at) => fields.map((read) => read(data, at));
}

/** A MAC address stored last byte first. */
export const reversedMac =
  (offset: number): Field<string> =>
  (data, at) =>
    macText(reversed(data, at + offset, 6));

/** A 16-byte address stored last byte first; one that ends in twelve zeros is an IPv4 address. */
export const reversedIp =
  (offset: number): Field<string> =>
  (data, at) => {
    const bytes = reversed(data, at + offset, 16);
    return ipText(
      bytes,
      bytes.slice(0, 12).every((byte) => byte === 0),
    );
  };

function reversed(data: DataView, start: number, length: number): number[] {
  return Array.from({ length }, (_, index) => data.getUint8(start + length - 1 - index));
}
