/**
 * The pcapng format, in which units send their frames and captures are kept: a row of blocks, each
 * with its type in front and its length at both ends.
 */

/** Reads the same in either byte order. */
export const SECTION_HEADER = 0x0a0d0d0a;
export const INTERFACE_DESCRIPTION = 1;
export const SIMPLE_PACKET = 3;
export const INTERFACE_STATISTICS = 5;
export const ENHANCED_PACKET = 6;

/** Stands in each section header, in the byte order of its section. */
export const BYTE_ORDER_MAGIC = 0x1a2b3c4d;

/** A block's type and its length, twice. */
export const SHORTEST_BLOCK = 12;
/** An enhanced packet's bytes lie between these and the block's length at its end. */
export const PACKET_HEAD = 28;
/** An enhanced packet without a byte. */
export const SHORTEST_PACKET = PACKET_HEAD + 4;

/** The ticks of a second, for an interface that does not say its own. */
export const DEFAULT_TICKS = 1_000_000n;

const END_OF_OPTIONS = 0;
const TIME_RESOLUTION = 9;

/** Reads the options of an interface description, which lie between the two places. */
export function ticksPerSecond(view: DataView, from: number, to: number, little: boolean): bigint {
  let at = from;
  while (at + 4 <= to) {
    const code = view.getUint16(at, little);
    const length = view.getUint16(at + 2, little);
    if (code === END_OF_OPTIONS) break;
    if (code === TIME_RESOLUTION && length >= 1 && at + 4 < to) {
      const value = view.getUint8(at + 4);
      return (value & 0x80 ? 2n : 10n) ** BigInt(value & 0x7f);
    }
    at += 4 + Math.ceil(length / 4) * 4;
  }
  return DEFAULT_TICKS;
}

export const NS_PER_SECOND = 1_000_000_000n;

/** Whole seconds and the rest apart, in exact integers. */
export function nanoseconds(ticks: bigint, perSecond: bigint): bigint {
  const rest = ((ticks % perSecond) * NS_PER_SECOND) / perSecond;
  return BigInt.asUintN(64, (ticks / perSecond) * NS_PER_SECOND + rest);
}
