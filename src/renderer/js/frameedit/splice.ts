import { join } from "../dissect/bytes.ts";
import { type FrameNode, fillFrame, growLengths, type Raw, type Refusal } from "../dissect.ts";

/** A run of bytes that goes out of a frame, another that comes in its place, or both. */
export interface Splice {
  readonly at: number;
  readonly del?: number;
  readonly ins?: ArrayLike<number>;
  /** A byte that the new ones belong with: what counts it counts them. */
  readonly inside?: number;
  /** Writes what tells of the new bytes, all of which stands ahead of them. */
  readonly point?: (frame: Uint8Array) => void;
}

/**
 * A frame with some of its headers or its payload exchanged, every length that counts them following.
 * `layers` are the frame's before the edit. The checksums are the caller's.
 */
export function splice(
  frame: Uint8Array,
  layers: readonly FrameNode[],
  raw: Raw,
  { at, del = 0, ins = [], inside = at, point }: Splice,
): { readonly data: Uint8Array } | Refusal {
  const data = join(frame.subarray(0, at), ins, frame.subarray(at + del));
  const grown = growLengths(layers, data, at, ins.length - del, { del, inside });
  if ("error" in grown) {
    return grown;
  }
  point?.(data);
  return { data: fillFrame(data, raw) };
}

/**
 * A frame with other layers. The paths tell what the user sees of them next: `focus` a field to type,
 * `open` a layer. A refusal is a sentence, or a code that the caller has one for.
 */
export type LayerEdit =
  | { readonly data: Uint8Array; readonly focus?: string | null; readonly open?: string | null }
  | Refusal;
