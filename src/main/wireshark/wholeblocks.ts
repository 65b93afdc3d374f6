/** Gives a capture file a proper end when its writer was ended in the middle of a block. */

import { open } from "node:fs/promises";
import { SHORTEST_BLOCK } from "../../core/shared/pcapng.ts";

/** More than any block is long, so that the file's last whole blocks lie in it. */
const TAIL_BYTES = 2 ** 20;
/** A block's type and its length, which stands at the block's end again. */
const HEAD_BYTES = 8;

/** Takes away the piece of a block at the end, and answers its length in bytes. */
export async function endWithWholeBlock(path: string): Promise<number> {
  const file = await open(path, "r+");
  try {
    const { size } = await file.stat();
    // Every block begins at a multiple of four.
    const position = Math.max(0, Math.ceil((size - TAIL_BYTES) / 4) * 4);
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(size - position),
      position,
    });
    const whole = lastWholeBlock(buffer.subarray(0, bytesRead));
    if (whole === null || whole === bytesRead) return 0;
    await file.truncate(position + whole);
    return bytesRead - whole;
  } finally {
    await file.close();
  }
}

/** Where the last whole block ends; null when these bytes are not the end of such a file. */
function lastWholeBlock(tail: Buffer): number | null {
  for (let start = 0; start + SHORTEST_BLOCK <= tail.length; start += 4) {
    const end = followBlocks(tail, start);
    if (end !== null && end > start) return end;
  }
  return null;
}

/** From block to block up to the one that is cut; null when one of them is none. */
function followBlocks(tail: Buffer, start: number): number | null {
  let at = start;
  while (at + HEAD_BYTES <= tail.length) {
    const length = tail.readUInt32LE(at + 4);
    if (length < SHORTEST_BLOCK || length % 4 > 0 || length > TAIL_BYTES) return null;
    if (at + length > tail.length) return at;
    if (tail.readUInt32LE(at + length - 4) !== length) return null;
    at += length;
  }
  return at;
}
