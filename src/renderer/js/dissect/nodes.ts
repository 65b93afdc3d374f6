import { fold } from "../../../core/shared/frame/checksum.ts";
import { be16, hex, sumText } from "./bytes.ts";

/** Why an edit was refused: a sentence with {placeholders}, and their values beside it. */
export interface Refusal {
  readonly error: string;
  readonly n?: number;
  readonly k?: number;
  readonly max?: string;
  readonly w?: string;
  readonly name?: string;
}

/** The new frame, with the place and the change of size when it grew or shrank there. */
export type EditResult =
  { readonly data: Uint8Array; readonly at?: number; readonly delta?: number } | Refusal;

interface NumberEdit {
  readonly t: "num";
  /** The number stands in bits [shift, shift + width) of the field; without a width it fills it. */
  readonly shift?: number;
  readonly width?: number;
  /** Shown and typed as the value times this. */
  readonly scale?: number;
  readonly le?: boolean;
  /** One bit, offered as a switch. */
  readonly bit?: boolean;
  /** Flag names by which the value may be typed. */
  readonly names?: readonly (readonly [mask: number, name: string])[];
}

interface CustomEdit {
  readonly t: "custom";
  readonly read: (frame: Uint8Array, at: number, len: number) => string;
  readonly write: (frame: Uint8Array, at: number, len: number, text: string) => EditResult;
}

/** A number in decimal digits that counts the bytes of a text behind it. */
export interface TextCount {
  readonly name: string;
  readonly at: number;
  readonly len: number;
}

/** How a field is typed back. */
export type EditDescriptor = (
  | NumberEdit
  | CustomEdit
  | { readonly t: "bytes" | "mac" | "ip4" | "ip6" }
  /** The name's last `tail` bytes must stay: other names end in them, too. */
  | { readonly t: "dnsname"; readonly tail?: number }
  | { readonly t: "text"; readonly fixed?: boolean; readonly count?: TextCount }
  | { readonly t: "resize-bytes"; readonly max: number }
) & {
  readonly hex?: boolean;
  /** The field is a checksum: a typed value stays as typed instead of being computed again. */
  readonly sum?: boolean;
};

/** A checksum that a frame can be made to carry. */
export interface ChecksumSite {
  readonly at: number;
  readonly size: 1 | 2 | 4;
  /** Two-byte sites only; the four-byte CRCs always stand least significant byte first. */
  readonly le?: boolean;
  /** The value for a frame of the layout dissected, read from that frame alone. */
  readonly compute: (frame: Uint8Array) => number;
}

export type LengthEncoding =
  "u8" | "be16" | "le16" | "be24" | "be32" | "le32" | "lo4" | "ber" | "varint";

/** A field that counts the bytes of [from, to). */
export interface LengthSite {
  readonly at: number;
  readonly enc: LengthEncoding;
  readonly from: number;
  readonly to: number;
  /** Bytes per count, 1 when absent. */
  readonly unit?: number;
  /** The bits that the length occupies in its word, when it shares it. */
  readonly mask?: number;
  /** The largest length, when a larger number there means something else. */
  readonly most?: number;
}

/** A layer (its value null) or a field of a dissected frame. */
export interface FrameNode {
  key: string;
  name: string;
  value: string | null;
  start: number;
  len: number;
  children: FrameNode[];
  /** The children whose values the layer's heading repeats. */
  sum: readonly string[];
  mask: string | undefined;
  /** Null for a field that is not typed; without one, the field's look says how it is. */
  ed: EditDescriptor | null | undefined;
  fix: ChecksumSite | undefined;
  /** The site of a checksum that covers more than the frame holds: it only follows edits. */
  partFix: ChecksumSite | undefined;
  lenOf: LengthSite | undefined;
  /** The layer's pointers to bytes that an edit may move: each counts the bytes before them. */
  pointers: readonly LengthSite[];
  /** On the trailer of a raw frame: whether it is an FCS and not an mCRC. */
  final: boolean | undefined;
}

/** What one dissection works on. */
export interface DissectionContext {
  readonly f: Uint8Array;
  readonly layers: FrameNode[];
  readonly seen: Map<string, number>;
  /** The frame's AFDX layer, where that frame ends, and its virtual link. */
  afdx: { readonly layer: FrameNode; readonly end: number; readonly link: number } | undefined;
  /** How often a carrier was entered again within another one. */
  nested: number;
}

/** Takes [at, end) of the frame apart and pushes what it finds. */
export type Dissector = (ctx: DissectionContext, at: number, end: number) => void;

export type Value = string | number | bigint | null | undefined;

const NO_KEYS: readonly string[] = [];
const NO_POINTERS: readonly LengthSite[] = [];

export const BYTES: EditDescriptor = { t: "bytes" };
export const CHECKSUM: EditDescriptor = { t: "num", hex: true, sum: true };
const TEXT: EditDescriptor = { t: "text" };
const FIXED_TEXT: EditDescriptor = { t: "text", fixed: true };

/**
 * How a text is typed back. Bytes that are not valid UTF-8 would come back as others, so they are
 * typed as bytes; a `fixed` text keeps its size, since no length field would follow it.
 */
export function textEdit(text: string, fixed = false): EditDescriptor {
  return text.includes("\ufffd") ? BYTES : fixed ? FIXED_TEXT : TEXT;
}

export function contextOf(f: Uint8Array): DissectionContext {
  return { f, layers: [], seen: new Map(), afdx: undefined, nested: 0 };
}

// Every node has all its members in one order, so that the engine keeps one shape for them all.
function node(
  key: string,
  name: string,
  value: string | null,
  start: number,
  len: number,
  sum: readonly string[],
): FrameNode {
  return {
    key,
    name,
    value,
    start,
    len: Math.max(len, 0),
    children: [],
    sum,
    mask: undefined,
    ed: undefined,
    fix: undefined,
    partFix: undefined,
    lenOf: undefined,
    pointers: NO_POINTERS,
    final: undefined,
  };
}

/** A field over `len` bytes at `start`; a missing value shows as the empty text. */
export function field(
  key: string,
  name: string,
  value: Value,
  start: number,
  len: number,
): FrameNode {
  return node(key, name, value == null ? "" : String(value), start, len, NO_KEYS);
}

export function layer(
  key: string,
  name: string,
  start: number,
  len: number,
  sum: readonly string[] = NO_KEYS,
): FrameNode {
  return node(key, name, null, start, len, sum);
}

/** Bytes that are shown by their count alone. */
export function data(_frame: Uint8Array, start: number, end: number, name = "Data"): FrameNode {
  const n = Math.max(0, end - start);
  return field("data", name, n === 1 ? "1 byte" : `${n} bytes`, start, n);
}

/** Appends a layer to the frame's list; a key used before takes "#2", "#3" and so on. */
export function push(ctx: DissectionContext, pushed: FrameNode): FrameNode {
  const uses = (ctx.seen.get(pushed.key) ?? 0) + 1;
  ctx.seen.set(pushed.key, uses);
  if (uses > 1) {
    pushed.key += `#${uses}`;
  }
  ctx.layers.push(pushed);
  return pushed;
}

export interface BitOptions {
  /** Bits of the picture, when the word's upper ones belong to something else. */
  readonly span?: number;
  readonly show?: ((value: number) => Value) | undefined;
  readonly scale?: number;
  readonly hex?: boolean;
  readonly le?: boolean;
}

const PLAIN: BitOptions = {};

/** Bits [shift, shift + width) of the `len` bytes at `at`, of which at most 32 are read. */
function bitsAt(
  f: Uint8Array,
  at: number,
  len: number,
  shift: number,
  width: number,
  le: boolean,
): number {
  if (len === 1) {
    return ((f[at] ?? 0) >> shift) & ((1 << width) - 1);
  }
  // Only the bytes that hold the bits are read, so that words above 32 bits lose nothing.
  let value = 0;
  for (let i = (shift + width - 1) >> 3; i >= shift >> 3; i--) {
    value = value * 256 + (f[le ? at + i : at + len - 1 - i] ?? 0);
  }
  return Math.floor(value / 2 ** (shift & 7)) % 2 ** width;
}

function drawMask(value: number, span: number, shift: number, width: number): string {
  let picture = "";
  for (let bit = span - 1; bit >= 0; bit--) {
    const own = bit >= shift && bit < shift + width;
    picture += own ? Math.floor(value / 2 ** (bit - shift)) % 2 : ".";
    if (bit % 4 === 0 && bit > 0) {
      picture += " ";
    }
  }
  return picture;
}

// Every frame has the same few pictures and descriptors: made anew each time, they would cost more
// than the rest of its fields together.
const masks = new Map<number, string>();
const MOST_KEPT = 0x100;
const bitEdits = new Map<number, EditDescriptor>();

/** The dotted picture of a word, highest bit first, with a space after every four bits. */
function maskOf(value: number, span: number, shift: number, width: number): string {
  if (value >= MOST_KEPT) {
    return drawMask(value, span, shift, width);
  }
  const key = ((span * 64 + shift) * 64 + width) * MOST_KEPT + value;
  let picture = masks.get(key);
  if (picture === undefined) {
    picture = drawMask(value, span, shift, width);
    masks.set(key, picture);
  }
  return picture;
}

function bitEdit(
  shift: number,
  width: number,
  scale: number,
  asHex: boolean,
  le: boolean,
): EditDescriptor {
  const key = ((scale * 64 + shift) * 64 + width) * 4 + (asHex ? 2 : 0) + (le ? 1 : 0);
  let ed = bitEdits.get(key);
  if (ed === undefined) {
    const bit = width === 1;
    ed = { t: "num", shift, width, scale, hex: asHex, ...(le && { le }), ...(bit && { bit }) };
    bitEdits.set(key, ed);
  }
  return ed;
}

/** A field packed with others in the `len` bytes at `at`; `shift` counts from the lowest bit. */
export function bits(
  f: Uint8Array,
  key: string,
  name: string,
  at: number,
  len: number,
  shift: number,
  width: number,
  options: BitOptions = PLAIN,
): FrameNode {
  const { span = len * 8, show, scale = 1, hex: asHex = false, le = false } = options;
  const value = bitsAt(f, at, len, shift, width, le);
  const plain = width === 1 ? (value ? "Set" : "Not set") : value;
  const made = field(key, name, show ? show(value) : plain, at, len);
  made.mask = maskOf(value, span, shift, width);
  made.ed = bitEdit(shift, width, scale, asHex, le);
  return made;
}

/**
 * The checksum at `at` after an edit of `old`, though some of what it covers is not in the frame:
 * by RFC 1624, what was right stays right.
 */
function carriedOver(
  old: Uint8Array,
  frame: Uint8Array,
  at: number,
  compute: ChecksumSite["compute"],
): number {
  const have = be16(frame, at);
  const change = compute(frame) - compute(old);
  return change === 0 ? have : ~fold(have + change + 0xffff) & 0xffff;
}

/**
 * A two-byte checksum with its verdict, and the site that rewrites it. `whole` says whether all that
 * it covers is there: without that there is no verdict, and the checksum can only follow edits.
 */
export function checked(
  key: string,
  name: string,
  f: Uint8Array,
  at: number,
  whole: boolean,
  compute: ChecksumSite["compute"],
): FrameNode {
  const have = be16(f, at);
  if (!whole) {
    const unverified = "[unverified: not all of it is in the frame]";
    const part = field(key, name, `${hex(have, 4)} ${unverified}`, at, 2);
    part.partFix = { at, size: 2, compute: (frame) => carriedOver(f, frame, at, compute) };
    return part;
  }
  const made = field(key, name, sumText(have, compute(f), 4), at, 2);
  made.fix = { at, size: 2, compute };
  return made;
}

/** Marks a field as the count of [from, to), so that it follows when bytes go in or out there. */
export function lenOf(
  counted: FrameNode,
  enc: LengthEncoding,
  from: number,
  to: number,
  extra?: Partial<LengthSite>,
): FrameNode {
  counted.lenOf = { at: counted.start, enc, from, to, ...extra };
  return counted;
}
