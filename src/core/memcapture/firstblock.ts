import { ENHANCED_PACKET, PACKET_HEAD, SHORTEST_PACKET } from "../shared/pcapng.ts";

const PACKET_BLOCK = Buffer.from([ENHANCED_PACKET, 0, 0, 0]);
const TOTAL = 4;
const INTERFACE = 8;
const CAPTURED = 20;
const ORIGINAL = 24;
/** No unit writes a longer one: such a length is garbage. */
export const LARGEST = 1 << 18;
const INTERFACES = 8;

/** Where the first packet block begins in a piece cut anywhere out of a stream; null without one. */
export function firstBlock(bytes: Buffer): number | null {
  let at = bytes.indexOf(PACKET_BLOCK);
  while (at >= 0 && at + PACKET_HEAD <= bytes.length) {
    if (isPacketBlock(bytes, at)) return at;
    at = bytes.indexOf(PACKET_BLOCK, at + 1);
  }
  return null;
}

function isPacketBlock(bytes: Buffer, at: number): boolean {
  const total = bytes.readUInt32LE(at + TOTAL);
  const captured = bytes.readUInt32LE(at + CAPTURED);
  const last = at + total - 4;
  return (
    total >= SHORTEST_PACKET &&
    total <= LARGEST &&
    total % 4 === 0 &&
    bytes.readUInt32LE(at + INTERFACE) < INTERFACES &&
    captured <= total - SHORTEST_PACKET &&
    captured <= bytes.readUInt32LE(at + ORIGINAL) &&
    // A block that is cut off at the end is told by its head alone.
    (last + 4 > bytes.length || bytes.readUInt32LE(last) === total)
  );
}
