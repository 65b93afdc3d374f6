import { sitesOf } from "../dissect/fix.ts";
import type { FrameNode, Refusal } from "../dissect/nodes.ts";
import { preLen, type Raw, TRAILER } from "../dissect/raw.ts";
import { dissect, fillFrame, growLengths, MAX_FRAME } from "../dissect.ts";
import { writeField } from "./field.ts";

/** A frame after an edit, and where checksums must stay as they are (`fixChecksums`). */
export interface Retyped {
  readonly data: Uint8Array;
  readonly keep: readonly number[];
}

/**
 * What reads as a checksum since an edit and did not before: the user typed what follows, not the
 * bytes that stand there.
 */
function newSums(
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
    const around = preLen(raw) > 0 ? preLen(raw) + TRAILER : 0;
    if (data.length > MAX_FRAME + around) {
      return { error: "A frame cannot be longer than {n} bytes", n: MAX_FRAME };
    }
    data = fillFrame(data, raw);
  }
  const typed = ed?.sum ? [start, start + 1] : [];
  const unread = newSums(layers, dissect(data, { raw }), start + len, delta);
  return { data, keep: [...typed, ...unread] };
}
