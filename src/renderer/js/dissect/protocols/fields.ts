import { internetChecksum } from "../../../../core/shared/frame/checksum.ts";
import { be16, hexStart, le16, le24, le32, sumText, txt } from "../bytes.ts";
import { BYTES, checked, type FrameNode, field, textEdit, type Value } from "../nodes.ts";

/** The text of [from, to), which may be typed longer or shorter unless it is `fixed`. */
export function tfield(
  key: string,
  name: string,
  f: Uint8Array,
  from: number,
  to: number,
  fixed = false,
): FrameNode {
  const text = txt(f, from, to);
  const made = field(key, name, text, from, to - from);
  made.ed = textEdit(text, fixed);
  return made;
}

/** A little-endian number of 1 to 4 bytes. */
export function lnum(
  key: string,
  name: string,
  f: Uint8Array,
  at: number,
  size: 1 | 2 | 3 | 4,
  show?: (value: number) => Value,
): FrameNode {
  const value =
    size === 1 ? f[at] : size === 2 ? le16(f, at) : size === 3 ? le24(f, at) : le32(f, at);
  const made = field(key, name, show && value !== undefined ? show(value) : value, at, size);
  made.ed = { t: "num", le: true, ...(made.value?.startsWith("0x") && { hex: true }) };
  return made;
}

/** Raw bytes: the first 32 in hexadecimal. */
export function bytesField(
  key: string,
  name: string,
  f: Uint8Array,
  from: number,
  to: number,
): FrameNode {
  const filled = to > from;
  const made = field(key, name, filled ? hexStart(f, from, to, 32) : "(empty)", from, to - from);
  if (filled) {
    made.ed = BYTES;
  }
  return made;
}

/** A two-byte CRC at `at` over [from, to), with its verdict and the site that rewrites it. */
export function crcField(
  key: string,
  name: string,
  f: Uint8Array,
  at: number,
  from: number,
  to: number,
  crc: (f: Uint8Array, from: number, to: number) => number,
  le: boolean,
): FrameNode {
  const have = le ? le16(f, at) : be16(f, at);
  const made = field(key, name, sumText(have, crc(f, from, to), 4), at, 2);
  made.ed = { t: "num", hex: true, le, sum: true };
  made.fix = { at, size: 2, le, compute: (frame) => crc(frame, from, to) };
  return made;
}

/**
 * An Internet checksum at `at` over [from, to); `whole` says whether all that the sender counted is
 * there.
 */
export function inetSum(
  f: Uint8Array,
  at: number,
  from: number,
  to: number,
  whole = to <= f.length,
): FrameNode {
  const compute = (frame: Uint8Array) => internetChecksum(frame, from, to, at);
  return checked("checksum", "Checksum", f, at, whole && at + 2 <= to, compute);
}
