/**
 * The big-endian 16-bit words of [from, to) added up, an odd last byte being a word's high byte.
 * A frame is far below the 64 K words at which the sum would leave 32 bits, a crafted length is
 * not: bytes past the end of the frame count as 0 and are never walked.
 */
function sumWords(frame: Uint8Array, from: number, to: number): number {
  const end = Math.min(to, frame.length);
  let sum = 0;
  let at = from;
  for (; at + 1 < end; at += 2) {
    sum += ((frame[at] as number) << 8) | (frame[at + 1] as number);
  }
  return at < end ? sum + ((frame[at] as number) << 8) : sum;
}

/** The big-endian words of all bytes added up, on top of what was counted before. */
export const sum16 = (bytes: Uint8Array, before = 0): number =>
  before + sumWords(bytes, 0, bytes.length);

/** The checksum that a sum of words makes. */
export function fold(sum: number): number {
  let folded = sum;
  while (folded > 0xffff) {
    folded = (folded % 0x10000) + Math.floor(folded / 0x10000);
  }
  return ~folded & 0xffff;
}

/** The Internet checksum of [from, to), the word at `skipAt` counted as zero. */
export function internetChecksum(frame: Uint8Array, from: number, to: number, skipAt = -1): number {
  return fold(
    skipAt < 0
      ? sumWords(frame, from, to)
      : sumWords(frame, from, skipAt) + sumWords(frame, skipAt + 2, to),
  );
}

/** What a transport checksum is made from: the pseudo-header, the segment, and its own place. */
export interface SegmentSum {
  readonly src: number;
  readonly dst: number;
  readonly addrLen: number;
  readonly proto: number;
  readonly l4: number;
  readonly l4Len: number;
  readonly ck: number;
}

const UDP = 17;

/** The checksum over the IP pseudo-header and a segment, the word at `ck` counted as zero. */
export function l4Checksum(frame: Uint8Array, segment: SegmentSum): number {
  const { src, dst, addrLen, proto, l4, l4Len, ck } = segment;
  const sum = fold(
    sumWords(frame, src, src + addrLen) +
      sumWords(frame, dst, dst + addrLen) +
      proto +
      (l4Len % 0x10000) +
      Math.floor(l4Len / 0x10000) +
      sumWords(frame, l4, ck) +
      sumWords(frame, ck + 2, l4 + l4Len),
  );
  // A UDP checksum field of zero says that the datagram carries none.
  return proto === UDP && sum === 0 ? 0xffff : sum;
}
