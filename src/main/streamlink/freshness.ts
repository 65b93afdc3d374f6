/** Which items of the stream are new: the unit numbers its seconds, sender tables and bursts. */

import type { PerPort, PortIndex } from "../../core/shared/ports.ts";

export interface Numbered {
  /** Wraps at 16 bits. */
  sequence: number;
  /** The unit's time counter, ns; 0 when the item has none. */
  ts: number;
}

/** The last item taken. */
export interface StreamMark {
  seq: number;
  ts: number;
}

export function newerSeq(sequence: number, last: number | null): boolean {
  if (last === null) return true;
  const ahead = (sequence - last) & 0xffff;
  return ahead >= 1 && ahead <= 0x7fff;
}

/**
 * The time stamp decides before the sequence: a capture start makes the unit count its blocks from
 * the beginning again, while its time counter runs on.
 */
export function fresher(block: Numbered, mark: StreamMark | null): boolean {
  if (mark === null) return true;
  if (block.ts !== 0 && mark.ts !== 0 && block.ts !== mark.ts) return block.ts > mark.ts;
  return newerSeq(block.sequence, mark.seq);
}

/** The unit's clock was set back when an item that came later is so much earlier, ns. */
const CLOCK_STEP = 1e9;

/** Takes the items newer than the mark, which moves along with them. */
export function takeNew<Item extends Numbered>(
  items: readonly Item[],
  marks: PerPort<StreamMark | null>,
  port: PortIndex,
): Item[] {
  const last = marks[port];
  const taken = items.findLastIndex(({ sequence, ts }) => sequence === last?.seq && ts === last.ts);
  return items.slice(taken + 1).filter((item) => {
    const mark = marks[port];
    const isSetBack = mark !== null && item.ts !== 0 && item.ts < mark.ts - CLOCK_STEP;
    if (!isSetBack && !fresher(item, mark)) return false;
    marks[port] = { seq: item.sequence, ts: item.ts };
    return true;
  });
}
