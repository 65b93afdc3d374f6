/** The stream of a mirror, block by block. */

import { LARGEST } from "../../../core/memcapture/firstblock.ts";
import { SHORTEST_BLOCK } from "../../../core/shared/pcapng.ts";

/** Visits every whole block; answers where the first one begins that is not there whole. */
export function eachBlock(bytes: Buffer, visit: (type: number, at: number) => void): number {
  let at = 0;
  while (at + SHORTEST_BLOCK <= bytes.length) {
    const length = bytes.readUInt32LE(at + 4);
    // Behind damage no block can be told from another.
    if (length < SHORTEST_BLOCK || length > LARGEST) return bytes.length;
    if (at + length > bytes.length) break;
    visit(bytes.readUInt32LE(at), at);
    at += length;
  }
  return at;
}
