import { internetChecksum } from "../../../../core/shared/frame/checksum.ts";
import { checked, type FrameNode } from "../nodes.ts";

// Checksums of senders that take an odd last byte in their own way.

/**
 * The Internet checksum of [from, to), the word at `skipAt` counted as zero, as senders make it who
 * do not take an odd last byte as a word's high byte: `lastWord` answers the word they make of it.
 */
function oddSum(
  f: Uint8Array,
  from: number,
  to: number,
  skipAt: number,
  lastWord: (byte: number) => number,
): number {
  if ((to - from) % 2 === 0) {
    return internetChecksum(f, from, to, skipAt);
  }
  const sum = (~internetChecksum(f, from, to - 1, skipAt) & 0xffff) + lastWord(f[to - 1] ?? 0);
  return ~((sum & 0xffff) + (sum >> 16)) & 0xffff;
}

/** The checksum in the second word of a packet that is [from, to). */
export function oddSumField(
  f: Uint8Array,
  from: number,
  to: number,
  whole: boolean,
  lastWord: (byte: number) => number,
): FrameNode {
  const at = from + 2;
  const compute = (frame: Uint8Array) => oddSum(frame, from, to, at, lastWord);
  return checked("checksum", "Checksum", f, at, whole && at + 2 <= to, compute);
}
