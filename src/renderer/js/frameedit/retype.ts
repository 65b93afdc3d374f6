import { sitesOf } from "../dissect/fix.ts";
import type { FrameNode, Refusal } from "../dissect/nodes.ts";
import type { Raw } from "../dissect/raw.ts";
import { dissect, fillFrame, growLengths, sizeRefusal } from "../dissect.ts";
import { writeField } from "./field.ts";

/** A frame after an edit, and where checksums must stay as they are (`fixChecksums`). */
export interface Retyped {
  readonly data: Uint8Array;
  readonly keep: readonly number[];
}

/**
 * What reads as a checksum since an edit and did not before: the user typed what leads there, not the
 * bytes that stand there. The edit ended at `end`, and moved what follows by `delta`.
 */
export function newSums(
  before: readonly FrameNode[],
  after: readonly FrameNode[],
  end: number,
  delta: number,
): number[] {
  const old = new Set(sitesOf(before).map(({ at }) => (at >= end ? at + delta : at)));
  return sitesOf(after).flatMap(({ at }) => (old.has(at) ? [] : [at]));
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
  raw: Raw = 0,
): Retyped | Refusal {
  const written = writeField(frame, ed, start, len, text);
  if ("error" in written) {
    return written;
  }
  const { at = start, delta = 0 } = written;
  let { data } = written;
  if (delta !== 0) {
    // The first bytes of an empty field belong with what stands before them.
    const inside = len === 0 ? start - 1 : at;
    const grown = growLengths(layers, data, at, delta, { inside });
    if ("error" in grown) {
      return grown;
    }
    data = fillFrame(data, raw);
    const refusal = sizeRefusal(frame.length, data.length, raw);
    if (refusal) {
      return refusal;
    }
  }
  const typed = ed?.sum ? [start, start + 1] : [];
  const unread = newSums(layers, dissect(data, { raw }), start + len, delta);
  return { data, keep: [...typed, ...unread] };
}
