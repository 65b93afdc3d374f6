import type { EditResult, FrameNode } from "../dissect/nodes.ts";
import { preLen, type Raw, TRAILER } from "../dissect/raw.ts";
import { fillFrame, growLengths, MAX_FRAME } from "../dissect.ts";
import { writeField } from "./field.ts";

/** The refusal of an edit. */
export type Refusal = Extract<EditResult, { error: string }>;

/** A frame after an edit, and the checksums that it left as the user wants them (`fixChecksums`). */
export interface Retyped {
  readonly data: Uint8Array;
  readonly keep: readonly number[];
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
  const { data, at = start, delta = 0 } = written;
  const keep = ed?.sum ? [start, start + 1] : [];
  if (delta === 0) {
    return { data, keep };
  }
  // The first bytes of an empty field belong with what stands before them.
  const inside = len === 0 && at === start ? start - 1 : at;
  const grown = growLengths(layers, data, at, delta, { inside });
  if ("error" in grown) {
    return grown;
  }
  const around = preLen(raw) > 0 ? preLen(raw) + TRAILER : 0;
  return data.length > MAX_FRAME + around
    ? { error: "A frame cannot be longer than {n} bytes", n: MAX_FRAME }
    : { data: fillFrame(data, raw), keep };
}
