import { type DissectOptions, dissect } from "./frame.ts";
import type { ChecksumSite, FrameNode } from "./nodes.ts";

/** The checksums below the nodes that can be written, outermost first. */
export function sitesOf(nodes: readonly FrameNode[], found: ChecksumSite[] = []): ChecksumSite[] {
  for (const { fix, children } of nodes) {
    if (fix) {
      found.push(fix);
    }
    sitesOf(children, found);
  }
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
  /** The frame's layers, when the caller has them. */
  readonly layers?: readonly FrameNode[] | undefined;
}

/** A copy of the frame in which every checksum is right. */
export function fixChecksums(
  bytes: Uint8Array,
  { keep = [], layers, ...options }: FixOptions = {},
): Uint8Array {
  const fixed = bytes.slice();
  const sites = sitesOf(layers ?? dissect(fixed, options));
  // What a tunnel carries is covered by the checksums outside it, and everything by the CRC.
  const inOrder = [
    ...sites.filter(({ size }) => size < 4).reverse(),
    ...sites.filter(({ size }) => size === 4),
  ];
  for (const site of inOrder) {
    if (!keep.some((at) => at >= site.at && at < site.at + site.size)) {
      write(fixed, site);
    }
  }
  return fixed;
}
