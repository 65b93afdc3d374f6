import { type DissectOptions, takeApart } from "./frame.ts";
import type { ChecksumSite, FrameNode } from "./nodes.ts";

/** The checksums below the nodes that can be written, or that can only follow, outermost first. */
export function sitesOf(
  nodes: readonly FrameNode[],
  kind: "fix" | "partFix" = "fix",
  found: ChecksumSite[] = [],
): ChecksumSite[] {
  for (const node of nodes) {
    const site = node[kind];
    if (site) {
      found.push(site);
    }
    if (node.children.length > 0) {
      sitesOf(node.children, kind, found);
    }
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
  /** The frame's checksums, when the caller has them. */
  readonly sites?: readonly ChecksumSite[] | undefined;
}

/** A copy of the frame in which every checksum is right. */
export function fixChecksums(
  bytes: Uint8Array,
  { keep = [], sites, ...options }: FixOptions = {},
): Uint8Array {
  const fixed = bytes.slice();
  const all = sites ?? sitesOf(takeApart(fixed, options));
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
