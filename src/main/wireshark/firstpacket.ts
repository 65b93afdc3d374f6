/** The time of a capture file's first packet, from as little of the file as tells it. */

import { open } from "node:fs/promises";
import {
  BYTE_ORDER_MAGIC,
  DEFAULT_TICKS,
  ENHANCED_PACKET,
  INTERFACE_DESCRIPTION,
  SECTION_HEADER,
  SHORTEST_BLOCK,
  ticksPerSecond,
} from "../../core/shared/pcapng.ts";

/** Nearly always the first read is enough: long blocks before the first packet are rare. */
const READS = [64 * 1024, 1024 * 1024];

/** Seconds since the epoch with a fraction. */
export async function firstPacketTime(path: string): Promise<number | null> {
  try {
    const file = await open(path);
    try {
      for (const size of READS) {
        const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(size), position: 0 });
        const time = firstTime(new DataView(buffer.buffer, buffer.byteOffset, bytesRead));
        if (time !== undefined || bytesRead < size) return time ?? null;
      }
      return null;
    } finally {
      await file.close();
    }
  } catch {
    return null;
  }
}

/** Classic captures by their first word, with what a second is divided into. */
const CLASSIC: ReadonlyMap<number, number> = new Map([
  [0xa1b2c3d4, 1e6],
  [0xa1b23c4d, 1e9],
]);

/** Null when there is none, undefined when it would lie beyond these bytes. */
function firstTime(head: DataView): number | null | undefined {
  if (head.byteLength < 24) return null;
  const word = head.getUint32(0, true);
  const fraction = CLASSIC.get(word);
  if (fraction) {
    if (head.byteLength < 40) return null;
    return head.getUint32(24, true) + head.getUint32(28, true) / fraction;
  }
  return word === SECTION_HEADER ? firstBlockTime(head) : null;
}

function firstBlockTime(head: DataView): number | null | undefined {
  const little = head.getUint32(8, true) === BYTE_ORDER_MAGIC;
  let resolutions: bigint[] = [];
  for (let at = 0; at + SHORTEST_BLOCK <= head.byteLength; ) {
    const type = head.getUint32(at, little);
    const length = head.getUint32(at + 4, little);
    if (length < SHORTEST_BLOCK) return null;
    if (at + length > head.byteLength) return undefined;
    const block = new DataView(head.buffer, head.byteOffset + at, length);
    if (type === SECTION_HEADER) resolutions = [];
    if (type === INTERFACE_DESCRIPTION)
      resolutions.push(ticksPerSecond(block, 16, length - 4, little));
    if (type === ENHANCED_PACKET) return packetTime(block, little, resolutions);
    at += length;
  }
  return undefined;
}

/** Divided as whole numbers first: the ticks are more than a plain number holds exactly. */
function packetTime(block: DataView, little: boolean, resolutions: readonly bigint[]): number {
  const second = resolutions[block.getUint32(8, little)] ?? DEFAULT_TICKS;
  const ticks = (BigInt(block.getUint32(12, little)) << 32n) | BigInt(block.getUint32(16, little));
  return Number(ticks / second) + Number(ticks % second) / Number(second);
}
