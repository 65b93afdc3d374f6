import {
  be16,
  be24,
  be32,
  hex,
  hexOf,
  hexStart,
  ip4,
  ip6,
  le16,
  le32,
  mac,
  type Names,
  named,
  nameOf,
  printable,
  txt,
} from "../bytes.ts";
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
  textEdit,
  type Value,
} from "../nodes.ts";
import { paddedEdit } from "../padded.ts";
import { bytesField, tfield } from "./fields.ts";

/**
 * How a row of a header's layout is shown: `u` and `le` a number, `hex` and `lehex` the same in
 * hexadecimal, `cstr` text up to a zero byte, or a function that answers the text.
 */
export type SpecFormat =
  | "u"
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

const NUM: EditDescriptor = { t: "num" };
const NUM_LE: EditDescriptor = { t: "num", le: true };
const NUM_HEX: EditDescriptor = { t: "num", hex: true };
const NUM_LE_HEX: EditDescriptor = { t: "num", hex: true, le: true };

function numberAt(f: Uint8Array, at: number, size: number, le: boolean): number {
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

const LENGTHS: readonly (readonly [LengthEncoding, LengthEncoding] | undefined)[] = [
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
  const [key, name, , format] = row;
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

function numberRow(row: SpecRow, f: Uint8Array, at: number, size: number): FrameNode {
  const [key, name, declared, format, { map, len, bits: packed } = NO_EXTRA] = row;
  // Three bytes are read most significant first whatever the row says, and typed back so.
  const le = (format === "le" || format === "lehex") && size !== 3;
  const asHex = format === "hex" || format === "lehex";
  const digits = asHex ? 2 * size : undefined;
  const value = numberAt(f, at, size, le);
  const shown = map ? named(map, value, digits) : asHex ? hex(value, 2 * size) : value;
  const made = field(key, name, shown, at, size);
  made.ed = asHex ? (le ? NUM_LE_HEX : NUM_HEX) : le ? NUM_LE : NUM;
  // What a number that is cut short counts, or holds in its bits, is not known.
  if (size === declared) {
    const enc = LENGTHS[size]?.[le ? 1 : 0];
    if (len && enc) {
      const [from, to] = len(at, f, value);
      lenOf(made, enc, from, to);
    }
    for (const [bitKey, bitName, shift, width, show] of packed ?? []) {
      made.children.push(bits(f, bitKey, bitName, at, size, shift, width, { show, le }));
    }
  }
  return made;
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
      parent.children.push(wideRow(row, f, o, size) ?? numberRow(row, f, o, size));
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

export interface TlvOptions {
  /** Bytes of the type and of the length. */
  readonly t?: 1 | 2;
  readonly l?: 1 | 2;
  /** The length counts the type and the length too. */
  readonly inclusive?: boolean;
  readonly names?: Names;
  /** Stem of the keys: `tlv` gives tlv0, tlv1 and so on. */
  readonly key?: string;
  readonly le?: boolean;
  /** Each value is padded to a multiple of this. */
  readonly align?: number;
  /** What an unnamed element is called, before its type's number. */
  readonly label?: string;
}

const MOST_TLVS = 48;
const NO_NAMES: Names = [];

function tlvText(f: Uint8Array, from: number, to: number, name: string): string {
  if (printable(f, from, to)) {
    return txt(f, from, to);
  }
  return to - from === 4 && /addr|ip/i.test(name) ? ip4(f, from) : hexStart(f, from, to, 24);
}

/** Reads a list of types, lengths and values; answers the offset after the last one. */
export function tlvs(
  f: Uint8Array,
  parent: FrameNode,
  at: number,
  end: number,
  options: TlvOptions = {},
): number {
  const { t = 2, l = 2, inclusive = false, names = NO_NAMES, key = "tlv" } = options;
  const { le = false, align = 1, label = "TLV" } = options;
  const enc = LENGTHS[l]?.[le ? 1 : 0] ?? "u8";
  let o = at;
  for (let i = 0; i < MOST_TLVS && o + t + l <= end; i++) {
    const type = numberAt(f, o, t, le);
    const length = numberAt(f, o + t, l, le);
    const from = o + t + l;
    const size = inclusive ? length - t - l : length;
    if (size < 0) {
      break;
    }
    const to = Math.min(from + size, end);
    const name = nameOf(names, type) ?? `${label} ${type}`;
    const made = field(`${key}${i}`, name, tlvText(f, from, to, name), o, to - o);
    made.children.push(
      field("type", "Type", named(names, type), o, t),
      lenOf(
        field("len", "Length", length, o + t, l),
        enc,
        inclusive ? o : from,
        inclusive ? o + length : to,
      ),
    );
    const padded = Math.ceil(size / align) * align;
    if (size > 0) {
      const plain = printable(f, from, to);
      const value = plain ? txt(f, from, to) : hexOf(f, from, to);
      const valueField = field("value", "Value", value, from, to - from);
      valueField.ed =
        align > 1 && from + padded <= end
          ? paddedEdit(o + t, enc, align, plain)
          : plain
            ? textEdit(value)
            : BYTES;
      made.children.push(valueField);
    }
    parent.children.push(made);
    o = from + padded;
  }
  return o;
}

const MOST_LINES = 40;
const LF = 10;
const CR = 13;

/** The dissector of a text protocol: one field per line, without its line end. */
export function textLines(key: string, title: string): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    const made = push(ctx, layer(key, title, at, end - at));
    let o = at;
    for (let i = 0; i < MOST_LINES && o < end; i++) {
      const feed = f.subarray(o, end).indexOf(LF);
      const stop = feed < 0 ? end : o + feed;
      const to = stop > o && f[stop - 1] === CR ? stop - 1 : stop;
      made.children.push(tfield(`l${i}`, i === 0 ? "First line" : "Line", f, o, to));
      o = stop + 1;
    }
  };
}
