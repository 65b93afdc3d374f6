import { hexStart, le16, le24, le32, txt } from "../bytes.ts";
import { BYTES, type FrameNode, field, textEdit, type Value } from "../nodes.ts";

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
