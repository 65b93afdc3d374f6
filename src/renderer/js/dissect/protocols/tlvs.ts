import { hexOf, hexStart, ip4, type Names, named, nameOf, printable, txt } from "../bytes.ts";
import { BYTES, type FrameNode, field, lenOf, textEdit } from "../nodes.ts";
import { paddedEdit } from "../padded.ts";
import { LENGTHS, numberAt } from "./rows.ts";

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
