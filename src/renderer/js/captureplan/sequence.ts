/** Which files of a plan are drawn, and how far apart, in the room there is. */

import type { FileCount } from "./plan.ts";

/** A file by its number, or the files in between. */
export type Entry = number | "gap";

const MAX_BOXES = 6;
/** Of a plan without an end, a few files say it all. */
const MAX_UNLIMITED = 3;
const LONGER_ARROW = 80;

export const gapWidth = (arrow: number) => 2 * arrow + 10;

function sequenceWidth(entries: readonly Entry[], box: number, arrow: number): number {
  return entries.reduce<number>((width, entry, place) => {
    if (entry === "gap") return width + gapWidth(arrow);
    return width + box + (typeof entries[place + 1] === "number" ? arrow : 0);
  }, 0);
}

const upTo = (count: number) => Array.from({ length: count }, (_, place) => place + 1);

function entriesFor(total: number, boxes: number): readonly Entry[] {
  if (total === 0) return [...upTo(Math.min(boxes, MAX_UNLIMITED)), "gap"];
  if (total <= boxes) return upTo(total);
  return [...upTo(Math.max(1, boxes - 2)), "gap", total];
}

export interface Sequence {
  readonly entries: readonly Entry[];
  readonly arrow: number;
  readonly width: number;
}

/** As many boxes as fit with the least arrow; then the arrows grow into what is left. */
export function fitSequence(
  { total }: FileCount,
  room: number,
  box: number,
  least: number,
): Sequence {
  const most = Math.min(MAX_BOXES, Math.floor((room + least) / (box + least)));
  let boxes = Math.max(1, most);
  while (boxes > 1 && sequenceWidth(entriesFor(total, boxes), box, least) > room) boxes--;
  const entries = entriesFor(total, boxes);
  let arrow = least;
  while (arrow < least + LONGER_ARROW && sequenceWidth(entries, box, arrow + 4) <= room) arrow += 4;
  return { entries, arrow, width: sequenceWidth(entries, box, arrow) };
}
