import { be16, be24, be32, hex, ip4, ip6, le16, le32, mac, type Names, named } from "../bytes.ts";
import {
  BYTES,
  bits,
  type Dissector,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  type LengthEncoding,
  layer,
  lenOf,
  push,
  type Value,
} from "../nodes.ts";
import { timeField } from "../seconds.ts";
import { bytesField, tfield } from "./fields.ts";

// Every protocol's file names its standard, and many draw their layout:
//
//  Message  type 1 | flags 4 bits, number 12 | length 2, all of it | text …
//
// The fields stand in the order of their bytes, each with its size: in bytes, or in bits for those
// that share bytes, which have commas between them and the highest bits first. "…" is as much as a
// length says, or the rest. A length counts what follows it, if nothing else is said. A picture of
// several parts names each at the start of its line.

/**
 * How a row of a header's layout is shown: `u` and `le` a number, `hex` and `lehex` the same in
 * hexadecimal, `bits` nothing but the fields packed in it, `cstr` text up to a zero byte, or a
 * function that answers the text.
 */
export type SpecFormat =
  | "u"
  | "bits"
  | "le"
  | "hex"
  | "lehex"
  | "ip4"
  | "ip6"
  | "mac"
  | "text"
  | "cstr"
  | "bytes"
  | ((f: Uint8Array, at: number, size: number) => Value);

export type SpecBits = readonly [
  key: string,
  name: string,
  shift: number,
  width: number,
  show?: (value: number) => Value,
];

export interface SpecExtra {
  /** Names of the values. */
  readonly map?: Names;
  /** The number's text, when it has one of its own; it is typed back as the number all the same. */
  readonly show?: (value: number) => Value;
  /** Only so many of the lowest bits are the number. */
  readonly width?: number;
  /** A time that counts so many to a second: it is shown and typed in seconds. */
  readonly perSecond?: number;
  /** The region whose bytes this field counts. */
  readonly len?: (at: number, f: Uint8Array, value: number) => readonly [from: number, to: number];
  /** The fields packed in this one, `shift` counted from its lowest bit. */
  readonly bits?: readonly SpecBits[];
  /** A text whose size a length field counts, so that it may be typed longer or shorter. */
  readonly counted?: boolean;
}

/** One field of a header; a size of -1 takes the rest of the region. */
export type SpecRow = readonly [
  key: string,
  name: string,
  size: number,
  format?: SpecFormat,
  extra?: SpecExtra,
];

const NO_EXTRA: SpecExtra = {};

const NUM = { t: "num" } as const;
const NUM_LE = { t: "num", le: true } as const;
const NUM_HEX = { t: "num", hex: true } as const;
const NUM_LE_HEX = { t: "num", hex: true, le: true } as const;

export function numberAt(f: Uint8Array, at: number, size: number, le: boolean): number {
  switch (size) {
    case 1:
      return f[at] ?? 0;
    case 2:
      return le ? le16(f, at) : be16(f, at);
    case 3:
      return be24(f, at);
    case 4:
      return le ? le32(f, at) : be32(f, at);
    default:
      return 0;
  }
}

/** The size of a text that a zero byte ends, that byte included. */
function terminated(f: Uint8Array, at: number, end: number): number {
  const zero = f.subarray(at, end).indexOf(0);
  return zero < 0 ? end - at : zero + 1;
}

/** The encodings of a length field, by its size: most significant byte first, or last. */
export const LENGTHS: readonly (readonly [LengthEncoding, LengthEncoding] | undefined)[] = [
  undefined,
  ["u8", "u8"],
  ["be16", "le16"],
  ["be24", "be24"],
  ["be32", "le32"],
];

function textRow(row: SpecRow, f: Uint8Array, at: number, size: number): FrameNode {
  const [key, name, declared, format, extra] = row;
  const ended = format === "cstr" && f[at + size - 1] === 0;
  const len = ended ? size - 1 : size;
  const isFixed = format === "text" && declared > 0 && !extra?.counted;
  return tfield(key, name, f, at, at + len, isFixed);
}

/** A field whose value is not one number, or undefined when it is. */
function wideRow(row: SpecRow, f: Uint8Array, at: number, size: number): FrameNode | undefined {
  const [key, name, , format, extra] = row;
  if (extra?.perSecond) {
    return timeField(key, name, f, at, size, extra.perSecond);
  }
  if (typeof format === "function") {
    const made = field(key, name, format(f, at, size), at, size);
    made.ed = BYTES;
    return made;
  }
  if (format === "text" || format === "cstr") {
    return textRow(row, f, at, size);
  }
  if (format === "mac" && size === 6) {
    return field(key, name, mac(f, at), at, 6);
  }
  if (format === "ip4" && size === 4) {
    return field(key, name, ip4(f, at), at, 4);
  }
  if (format === "ip6" && size === 16) {
    return field(key, name, ip6(f, at), at, 16);
  }
  // An address that is cut short is no address any more.
  if (format === "bytes" || format === "mac" || format?.startsWith("ip") || size > 4) {
    return bytesField(key, name, f, at, at + size);
  }
  return undefined;
}

/** The text of a number, and how it is typed back. */
function shownNumber(
  number: number,
  size: number,
  format: SpecFormat | undefined,
  { map, show, width }: SpecExtra,
): readonly [Value, EditDescriptor] {
  const value = width === undefined ? number : number % 2 ** width;
  // Three bytes are read most significant first whatever the row says, and typed back so.
  const le = isLittle(format) && size !== 3;
  const asHex = format === "hex" || format === "lehex";
  const digits = asHex ? 2 * size : undefined;
  const plain = asHex ? hex(value, 2 * size) : value;
  const ed = asHex ? (le ? NUM_LE_HEX : NUM_HEX) : le ? NUM_LE : NUM;
  return [
    show ? show(value) : map ? named(map, value, digits) : plain,
    width === undefined ? ed : { ...ed, width },
  ];
}

const isLittle = (format: SpecFormat | undefined) => format === "le" || format === "lehex";

function numberRow(row: SpecRow, f: Uint8Array, at: number, size: number): readonly FrameNode[] {
  const [key, name, declared, format, extra = NO_EXTRA] = row;
  const le = isLittle(format) && size !== 3;
  const value = numberAt(f, at, size, le);
  const [shown, ed] = shownNumber(value, size, format, extra);
  const made = field(key, name, shown, at, size);
  made.ed = ed;
  // What a number that is cut short counts, or holds in its bits, is not known.
  if (size === declared) {
    const enc = LENGTHS[size]?.[le ? 1 : 0];
    if (extra.len && enc) {
      const [from, to] = extra.len(at, f, value);
      lenOf(made, enc, from, to);
    }
    for (const [bitKey, bitName, shift, width, show] of extra.bits ?? []) {
      made.children.push(bits(f, bitKey, bitName, at, size, shift, width, { show, le }));
    }
  }
  return format === "bits" ? made.children : [made];
}

/**
 * Reads a header's rows in order and appends a field for each to `parent`, until the region ends;
 * a field that would pass the end is cut there. Answers the offset after the last row.
 */
export function readSpec(
  f: Uint8Array,
  parent: FrameNode,
  at: number,
  end: number,
  rows: readonly SpecRow[],
): number {
  let o = at;
  for (const row of rows) {
    if (o >= end) {
      break;
    }
    const [, , declared, format] = row;
    const wanted = format === "cstr" ? terminated(f, o, end) : declared === -1 ? end - o : declared;
    const size = Math.min(wanted, end - o);
    if (size > 0) {
      const wide = wideRow(row, f, o, size);
      parent.children.push(...(wide ? [wide] : numberRow(row, f, o, size)));
      o += size;
    }
  }
  return o;
}

type PerFrame<T> = T | ((f: Uint8Array, at: number, end: number) => T);

function forFrame<T extends string | readonly SpecRow[]>(
  given: PerFrame<T>,
  f: Uint8Array,
  at: number,
  end: number,
): T {
  return typeof given === "function" ? given(f, at, end) : given;
}

/** The dissector of a protocol that is one header, followed by bytes shown by their count. */
export function fixed(
  key: string,
  title: PerFrame<string>,
  rows: PerFrame<readonly SpecRow[]>,
  { rest = "Data", sum }: { readonly rest?: string | null; readonly sum?: readonly string[] } = {},
): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    const made = push(ctx, layer(key, forFrame(title, f, at, end), at, end - at, sum));
    const o = readSpec(f, made, at, end, forFrame(rows, f, at, end));
    if (o < end && rest !== null) {
      made.children.push(data(f, o, end, rest));
    }
  };
}
