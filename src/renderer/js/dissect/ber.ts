import { be16, hex, hexOf, printable } from "./bytes.ts";
import { BYTES, data, type FrameNode, field, lenOf } from "./nodes.ts";
import { bytesField, tfield } from "./protocols/fields.ts";

// ASN.1 in its basic encoding, ITU-T X.690: a run of elements, each a tag, the length of its value
// and the value, which in a constructed element (bit 0x20 of the tag) is such a run again.

/** What a protocol knows of an element. */
export interface BerElement {
  readonly name: string;
  readonly kind?: "oid" | "text" | "int" | "uint" | "bool";
  /** Its value's text, made from the bytes of [from, to). */
  readonly show?: (f: Uint8Array, from: number, to: number) => string;
  /** Names the elements inside; an octet string that holds encoded elements is opened by it. */
  readonly inside?: BerNaming;
}

/** Names an element by its tag and its place among its siblings. */
export type BerNaming = (tag: number, index: number) => BerElement | undefined;

const MOST_ELEMENTS = 64;
const MOST_LEVELS = 16;

const CONSTRUCTED = 0x20;
const INTEGER = 0x02;
const OCTET_STRING = 0x04;
const NULL = 0x05;
const OID = 0x06;
const VISIBLE_STRING = 0x1a;
const SEQUENCE = 0x30;

/** A length and the bytes that it takes itself; none for the indefinite form and above 64 KiB. */
export function berLenAt(
  f: Uint8Array,
  at: number,
): { readonly len: number; readonly size: number } | undefined {
  const first = f[at] ?? 0;
  if (first < 0x80) {
    return { len: first, size: 1 };
  }
  if (first === 0x81) {
    return { len: f[at + 1] ?? 0, size: 2 };
  }
  return first === 0x82 ? { len: be16(f, at + 1), size: 3 } : undefined;
}

/** An object identifier, dotted. */
export function oidText(f: Uint8Array, from: number, to: number): string {
  const numbers: bigint[] = [];
  let number = 0n;
  for (let at = from; at < to; at++) {
    const byte = f[at] ?? 0;
    number = number * 128n + BigInt(byte & 0x7f);
    if (byte < 0x80) {
      numbers.push(number);
      number = 0n;
    }
  }
  const [first, ...rest] = numbers;
  if (first === undefined) {
    return "";
  }
  // The first two numbers share one, in which only a leading 2 leaves room for 40 and more.
  const top = first < 80n ? first / 40n : 2n;
  return [top, first - top * 40n, ...rest].join(".");
}

/** A big-endian integer of any size. */
export function intOf(f: Uint8Array, from: number, to: number, signed = true): bigint {
  if (from >= to) {
    return 0n;
  }
  const value = BigInt(`0x0${hexOf(f, from, to)}`);
  return signed ? BigInt.asIntN(8 * (to - from), value) : value;
}

function leaf(
  f: Uint8Array,
  key: string,
  name: string,
  tag: number,
  from: number,
  to: number,
  element: BerElement | undefined,
): FrameNode {
  const kind = element?.kind;
  const plainText = (tag === OCTET_STRING || tag === VISIBLE_STRING) && printable(f, from, to);
  if (kind === "text" || (kind === undefined && !element?.show && plainText)) {
    return tfield(key, name, f, from, to);
  }
  if (kind === "int" || kind === "uint" || tag === INTEGER) {
    const made = field(key, name, intOf(f, from, to, kind !== "uint"), from, to - from);
    made.ed = to - from > 4 ? BYTES : undefined;
    return made;
  }
  if (kind === "bool") {
    return field(key, name, from < to && f[from] !== 0 ? "true" : "false", from, to - from);
  }
  if (element?.show) {
    const made = field(key, name, element.show(f, from, to), from, to - from);
    made.ed = BYTES;
    return made;
  }
  const made = bytesField(key, name, f, from, to);
  if (tag === NULL && from === to) {
    made.value = "NULL";
  }
  return made;
}

/**
 * The elements of [at, end) as fields, keyed by their places: "b0", "b0.1". An element that the
 * protocol doesn't name has its insides named like itself.
 */
export function berTree(
  f: Uint8Array,
  at: number,
  end: number,
  naming?: BerNaming,
  stem = "b",
  level = 0,
): FrameNode[] {
  if (level >= MOST_LEVELS) {
    return at < end ? [data(f, at, end)] : [];
  }
  const fields: FrameNode[] = [];
  let o = at;
  for (let index = 0; index < MOST_ELEMENTS && o + 2 <= end; index++) {
    const length = berLenAt(f, o + 1);
    const from = o + 1 + (length?.size ?? 0);
    if (!length || from > end) {
      break;
    }
    const tag = f[o] ?? 0;
    const to = Math.min(from + length.len, end);
    const element = naming?.(tag, index);
    const name = element?.name ?? `Tag ${hex(tag, 2)}`;
    const key = stem + index;
    let made: FrameNode;
    if (tag & CONSTRUCTED || (element?.inside && f[from] === SEQUENCE)) {
      made = field(key, name, `${to - from} bytes`, o, to - o);
      const inside = element ? element.inside : naming;
      made.children = berTree(f, from, to, inside, `${key}.`, level + 1);
    } else if (tag === OID || element?.kind === "oid") {
      made = field(key, name, oidText(f, from, to), o, to - o);
    } else {
      made = leaf(f, key, name, tag, from, to, element);
    }
    fields.push(lenOf(made, "ber", from, from + length.len, { at: o + 1 }));
    o = from + length.len;
  }
  return fields;
}
