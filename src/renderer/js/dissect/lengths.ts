import { be16, be24, be32, le16, le32 } from "./bytes.ts";
import type { FrameNode, LengthEncoding, LengthSite } from "./nodes.ts";

/** How many bytes of a varint have the high bit set, at most four of them being read. */
function moreBytes(f: Uint8Array, at: number): number {
  let n = 0;
  while (n < 4 && (f[at + n] ?? 0) & 0x80) {
    n++;
  }
  return n;
}

function readVarint(f: Uint8Array, at: number): number {
  let value = 0;
  for (let i = 0; i < 4; i++) {
    const byte = f[at + i] ?? 0;
    value |= (byte & 0x7f) << (7 * i);
    if (byte < 0x80) {
      break;
    }
  }
  return value;
}

export function lenRead(f: Uint8Array, at: number, enc: LengthEncoding): number {
  const first = f[at] ?? 0;
  switch (enc) {
    case "u8":
      return first;
    case "be16":
      return be16(f, at);
    case "le16":
      return le16(f, at);
    case "be24":
      return be24(f, at);
    case "be32":
      return be32(f, at);
    case "le32":
      return le32(f, at);
    case "lo4":
      return first & 0x0f;
    case "ber":
      return first < 0x80 ? first : first === 0x81 ? (f[at + 1] ?? 0) : be16(f, at + 1);
    case "varint":
      return readVarint(f, at);
  }
}

/** Writes the low bytes of a value; false when it does not fit in them. */
function put(f: Uint8Array, at: number, size: number, value: number, le = false): boolean {
  if (value >= 256 ** size || at + size > f.length) {
    return false;
  }
  for (let i = 0; i < size; i++) {
    f[le ? at + i : at + size - 1 - i] = Math.floor(value / 256 ** i);
  }
  return true;
}

/** Writes a length in the bytes that the field has; false when it cannot hold the value. */
export function lenWrite(f: Uint8Array, at: number, enc: LengthEncoding, value: number): boolean {
  const first = f[at] ?? 0;
  switch (enc) {
    case "u8":
      return put(f, at, 1, value);
    case "be16":
      return put(f, at, 2, value);
    case "le16":
      return put(f, at, 2, value, true);
    case "be24":
      return put(f, at, 3, value);
    case "be32":
      return put(f, at, 4, value);
    case "le32":
      return put(f, at, 4, value, true);
    case "lo4":
      // 13 to 15 stand for longer forms in the protocols that count in four bits.
      return value <= 12 && put(f, at, 1, (first & 0xf0) | value);
    case "ber":
      if (first < 0x80) {
        return value < 0x80 && put(f, at, 1, value);
      }
      return put(f, at + 1, first === 0x81 ? 1 : 2, value);
    case "varint": {
      const more = moreBytes(f, at);
      if (value >= 128 ** (more + 1) || (more > 0 && value < 128 ** more)) {
        return false;
      }
      for (let i = 0; i <= more; i++) {
        const group = Math.floor(value / 128 ** i) % 128;
        put(f, at + i, 1, i < more ? group | 0x80 : group);
      }
      return true;
    }
  }
}

/** Reads and writes the length that shares its word with other bits. */
function addMasked(f: Uint8Array, at: number, enc: LengthEncoding, mask: number, add: number) {
  const word: LengthEncoding = enc === "u8" || enc === "le16" ? enc : "be16";
  const old = lenRead(f, at, word);
  const lowest = mask & -mask;
  const value = ((old & mask) / lowest + add) * lowest;
  return value >= 0 && value <= mask && lenWrite(f, at, word, (old & ~mask) | value);
}

/** Where bytes went in or out, as `growLengths` is told. */
interface Change {
  readonly p: number;
  readonly del: number;
  readonly inside: number;
  readonly fills: boolean;
}

function holds({ at, from, to }: LengthSite, { p, del, inside, fills }: Change): boolean {
  if (del > 0) {
    return from <= p && p + del <= to;
  }
  // Bytes put in where a region starts belong to the header that owns it, unless that header
  // stands before them.
  if (p === from && inside === p && at >= p) {
    return false;
  }
  return (from <= inside && inside < to) || (fills && p === to && to === from && at < p);
}

export type GrowResult =
  { readonly ok: true } | { readonly error: string; readonly name: string; readonly k?: number };

/** Adds `d` bytes to one length, if it counts the change; answers why it cannot. */
function follow(
  out: Uint8Array,
  site: LengthSite,
  change: Change,
  d: number,
): { readonly error: string; readonly k?: number } | undefined {
  const { p, del } = change;
  const { enc, unit = 1, mask, most = Number.POSITIVE_INFINITY } = site;
  if ((site.at >= p && site.at < p + del) || !holds(site, change)) {
    return undefined;
  }
  const at = site.at >= p + del ? site.at + d : site.at;
  if (d % unit !== 0) {
    return { error: "The {name} counts in steps of {k} bytes", k: unit };
  }
  const value = lenRead(out, at, enc) + d / unit;
  const written = mask
    ? addMasked(out, at, enc, mask, d / unit)
    : value >= 0 && value <= most && lenWrite(out, at, enc, value);
  return written ? undefined : { error: "The {name} cannot hold the new length" };
}

/**
 * Makes every counted length follow an edit: `d` bytes went in at `p`, or `del` bytes went out
 * there (then `d` is what went in less `del`). `layers` is the dissection before the edit, `out`
 * the frame after it, which is written in place and must be dropped when an error is answered.
 * `inside` is a byte that the new ones belong with when they go in at the very end of a region:
 * the last one of the header that they extend, or the one before an empty field that they fill,
 * which `fills` says: only then do they belong to an empty region that ends there.
 */
export function growLengths(
  layers: readonly FrameNode[],
  out: Uint8Array,
  p: number,
  d: number,
  { del = 0, inside = p, fills = false }: Partial<Omit<Change, "p">> = {},
): GrowResult {
  const change = { p, del, inside, fills };
  for (const { name, lenOf, pointers, children } of layers) {
    for (const site of lenOf ? [lenOf, ...pointers] : pointers) {
      const refusal = follow(out, site, change, d);
      if (refusal) {
        return { ...refusal, name };
      }
    }
    const below = growLengths(children, out, p, d, change);
    if ("error" in below) {
      return below;
    }
  }
  return { ok: true };
}
