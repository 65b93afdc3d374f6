import { checksumsOf } from "../dissect/fix.ts";
import { type DissectOptions, takeApart } from "../dissect/frame.ts";
import type { ChecksumSite, FrameNode, Refusal } from "../dissect/nodes.ts";
import { fillFrame, growLengths, sizeRefusal } from "../dissect.ts";
import { writeField } from "./field.ts";

/** A frame after an edit, and what `fixChecksums` is to know of it. */
export interface Retyped {
  readonly data: Uint8Array;
  readonly sites: readonly ChecksumSite[];
  /** Where checksums stay as they are. */
  readonly keep: readonly number[];
}

/** Where an edit ended, by how much it moved what follows, and which bytes it typed. */
interface Extent {
  readonly end: number;
  readonly delta: number;
  readonly typed: readonly number[];
}

/**
 * Takes a frame apart after an edit. What reads as a checksum since then, and did not before, stays:
 * the user typed what leads there, not the bytes that stand there.
 */
export function afterEdit(
  before: readonly FrameNode[],
  data: Uint8Array,
  { end, delta, typed }: Extent,
  how: DissectOptions,
): Retyped {
  const had = checksumsOf(before);
  const old = new Set(
    had.whole
      .filter(({ at, size }) => at >= end || at + size <= end + delta)
      .map(({ at }) => (at >= end ? at + delta : at)),
  );
  const sites = checksumsOf(takeApart(data, how)).whole;
  // A fragment's checksum covers the other fragments, too, and a cut frame's what is not there.
  const parts = delta === 0 ? had.parts : [];
  const unread = sites.flatMap(({ at }) => (old.has(at) ? [] : [at]));
  const all = parts.length > 0 ? [...sites, ...parts].sort((a, b) => a.at - b.at) : sites;
  return { data, sites: all, keep: [...typed, ...unread] };
}

const NUMBER_OR_BYTES: readonly unknown[] = ["num", "bytes"];

/**
 * The field as it is typed in a box that shows another frame's. A negative number is typed as bytes,
 * and one text must not stand for two values.
 */
export function typedAs(field: FrameNode, { ed, len }: FrameNode): FrameNode {
  const isOther = field.ed?.t !== ed?.t && field.len === len;
  return isOther && [field.ed?.t, ed?.t].every((t) => NUMBER_OR_BYTES.includes(t))
    ? { ...field, ed }
    : field;
}

/**
 * Types a field of a dissected frame, every length that counts it following. The checksums are the
 * caller's.
 */
export function retype(
  frame: Uint8Array,
  layers: readonly FrameNode[],
  { ed, start, len }: FrameNode,
  text: string,
  how: DissectOptions = {},
): Retyped | Refusal {
  const written = writeField(frame, ed, start, len, text);
  if ("error" in written) {
    return written;
  }
  const { at = start, delta = 0 } = written;
  let { data } = written;
  if (delta !== 0) {
    // The first bytes of an empty field belong with what stands before them.
    const fills = len === 0;
    const inside = fills ? start - 1 : at;
    const grown = growLengths(layers, data, at, delta, { inside, fills });
    if ("error" in grown) {
      return grown;
    }
    data = fillFrame(data, how.raw);
    const refusal = sizeRefusal(frame.length, data.length, how.raw);
    if (refusal) {
      return refusal;
    }
  }
  const typed = ed?.sum ? [start, start + 1] : [];
  return afterEdit(layers, data, { end: start + len, delta, typed }, how);
}
