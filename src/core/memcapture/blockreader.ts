/** The frames of a memory capture's stream, whose blocks are cut anywhere between two reads. */

import { ENHANCED_PACKET, PACKET_HEAD, SHORTEST_BLOCK, SHORTEST_PACKET } from "../shared/pcapng.ts";
import { firstBlock, LARGEST } from "./firstblock.ts";

/** The frame's bytes are good during the call only; the time's words are those of the block. */
export type FrameConsumer = (
  frame: Uint8Array,
  iface: number,
  timeHigh: number,
  timeLow: number,
) => void;

const NOTHING = Buffer.alloc(0);

/** A reader is given one stream's chunks in their order. */
export function blockReader(): (chunk: Buffer, consume: FrameConsumer) => void {
  let tail: Buffer = NOTHING;
  let lost = false;
  return (chunk, consume) => {
    const bytes = tail.length > 0 ? Buffer.concat([tail, chunk]) : chunk;
    let at = 0;
    if (lost) {
      const found = firstBlock(bytes);
      lost = found === null;
      at = found ?? Math.max(0, bytes.length - PACKET_HEAD + 1);
    }
    while (!lost && at + SHORTEST_BLOCK <= bytes.length) {
      const total = bytes.readUInt32LE(at + 4);
      if (total < SHORTEST_BLOCK || total % 4 !== 0 || total > LARGEST) {
        lost = true;
        at = bytes.length;
        break;
      }
      if (at + total > bytes.length) break;
      if (bytes.readUInt32LE(at) === ENHANCED_PACKET && total >= SHORTEST_PACKET) {
        handOver(bytes.subarray(at, at + total), consume);
      }
      at += total;
    }
    tail = at < bytes.length ? Buffer.from(bytes.subarray(at)) : NOTHING;
  };
}

function handOver(block: Buffer, consume: FrameConsumer): void {
  const captured = block.readUInt32LE(20);
  if (captured > block.length - SHORTEST_PACKET) return;
  consume(
    block.subarray(PACKET_HEAD, PACKET_HEAD + captured),
    block.readUInt32LE(8),
    block.readUInt32LE(12),
    block.readUInt32LE(16),
  );
}
