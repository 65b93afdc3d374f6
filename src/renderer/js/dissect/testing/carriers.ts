import { fixChecksums } from "../../dissect.ts";
import { type Bytes, be, fromHex, ipv4, join, udp } from "./frames.ts";

/** A way for a frame to travel. */
export interface Carrier {
  readonly wrap: (frame: Uint8Array) => Uint8Array;
  /** Where the carried frame starts: the fields before it are the plain frame's, too. */
  readonly from: number;
  /** The count that the carrier keeps of the bytes behind the type field, if it keeps one. */
  readonly counted?: (frame: Uint8Array) => number;
}

const sized = (size: number, mark: number): Bytes => be(2, (mark << 12) | size);
const SIZE = 0x0fff;
const ADDRESSES = 12;
const HEADER = 14;
const SHORTEST = 60;

const sizeAt = (frame: Uint8Array, at: number) =>
  (((frame[at] ?? 0) << 8) | (frame[at + 1] ?? 0)) & SIZE;

export const CARRIERS: Readonly<Record<string, Carrier>> = {
  "by itself": { wrap: (frame) => frame, from: 0 },
  "in VXLAN": { wrap: (frame) => udp(4789, join(fromHex("08000000 00006400"), frame)), from: 50 },
  "in GRE with a checksum": {
    wrap: (frame) => fixChecksums(ipv4(47, join(fromHex("8000 6558 0000 0000"), frame))),
    from: 42,
  },
  "in an HSR ring": {
    wrap: (frame) =>
      join(
        frame.subarray(0, ADDRESSES),
        fromHex("892f"),
        sized(frame.length - HEADER + 6, 1),
        [0, 7],
        frame.subarray(ADDRESSES),
      ),
    from: 20,
    counted: (frame) => sizeAt(frame, HEADER),
  },
  "in a PRP network": {
    wrap: (frame) => {
      const padded = join(frame, new Uint8Array(Math.max(0, SHORTEST - frame.length)));
      return join(padded, [0, 7], sized(padded.length - HEADER + 6, 0xa), fromHex("88fb"));
    },
    from: 0,
    counted: (frame) => sizeAt(frame, frame.length - 4),
  },
};

/** Whether a frame's size is the one that its carrier counts, but for what fills a short one. */
export function isCounted({ counted }: Carrier, frame: Uint8Array): boolean {
  const least = frame.length === SHORTEST ? SHORTEST : 0;
  return !counted || Math.max(least, HEADER + counted(frame)) === frame.length;
}
