import { type DissectOptions, takeApart } from "./frame.ts";
import type { ChecksumSite, FrameNode } from "./nodes.ts";

/** The checksums of a frame, outermost first. */
export interface Checksums {
  /** Those that can be written. */
  readonly whole: ChecksumSite[];
  /** Those that can only follow an edit. */
  readonly parts: ChecksumSite[];
}

export function checksumsOf(
  nodes: readonly FrameNode[],
  found: Checksums = { whole: [], parts: [] },
): Checksums {
  // an edit of many frames comes by here for thousands of nodes: without an iterator for each of them
  nodes.forEach(({ fix, partFix, children }) => {
    if (fix) {
      found.whole.push(fix);
    }
    if (partFix) {
      found.parts.push(partFix);
    }
    if (children.length > 0) {
      checksumsOf(children, found);
    }
  });
  return found;
}

function write(frame: Uint8Array, { at, size, le, compute }: ChecksumSite): void {
  const value = compute(frame);
  const lowFirst = le || size === 4;
  for (let i = 0; i < size; i++) {
    frame[lowFirst ? at + i : at + size - 1 - i] = value >>> (8 * i);
  }
}

export interface FixOptions extends DissectOptions {
  /** A checksum with one of these bytes stays as it is: a user has just typed there. */
  readonly keep?: readonly number[] | undefined;
  /** The frame's checksums, when the caller has them. */
  readonly sites?: readonly ChecksumSite[] | undefined;
}

/** A copy of the frame in which every checksum is right. */
export function fixChecksums(
  bytes: Uint8Array,
  { keep = [], sites, ...options }: FixOptions = {},
): Uint8Array {
  const fixed = bytes.slice();
  const all = sites ?? checksumsOf(takeApart(fixed, options)).whole;
  // What a tunnel carries is covered by the checksums outside it, and everything by the CRC.
  const inOrder = [
    ...all.filter(({ size }) => size < 4).reverse(),
    ...all.filter(({ size }) => size === 4),
  ];
  for (const site of inOrder) {
    if (!keep.some((at) => at >= site.at && at < site.at + site.size)) {
      write(fixed, site);
    }
  }
  return fixed;
}
