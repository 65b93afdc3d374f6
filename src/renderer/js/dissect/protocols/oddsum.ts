import { internetChecksum } from "../../../../core/shared/frame/checksum.ts";
import { checked, type FrameNode } from "../nodes.ts";

// Checksums of Cisco's senders, which take an odd last byte in their own way.

/** They add it as a signed number, and one less when it is negative. */
const lastWord = (byte: number) => (byte < 0x80 ? byte : 0xff00 + byte - 1);

/** The Internet checksum of [from, to) as they make it, the word at `skipAt` counted as zero. */
function oddSum(f: Uint8Array, from: number, to: number, skipAt: number): number {
  if ((to - from) % 2 === 0) {
    return internetChecksum(f, from, to, skipAt);
  }
  const sum = (~internetChecksum(f, from, to - 1, skipAt) & 0xffff) + lastWord(f[to - 1] ?? 0);
  return ~((sum & 0xffff) + (sum >> 16)) & 0xffff;
}

/** The checksum in the second word of a packet that is [from, to). */
export function oddSumField(f: Uint8Array, from: number, to: number, whole: boolean): FrameNode {
  const at = from + 2;
  const compute = (frame: Uint8Array) => oddSum(frame, from, to, at);
  return checked("checksum", "Checksum", f, at, whole && at + 2 <= to, compute);
}
