/** The list that the picker puts together, and what of it the generator has room for. */

import { BRAM_BYTES, MAX_FRAMES, memoryBytes } from "../../../../../core/shared/generatorframe.ts";
import type { GeneratorRow } from "../records.ts";
import { stampedAfter } from "../rows.ts";

/** A row in the list. Its object stays the same when the row gets another port. */
export interface Pick {
  row: GeneratorRow;
  /** It comes from what the picker offers, and not from the table. */
  readonly isNew: boolean;
}

const rowsOf = (picks: readonly Pick[]) => picks.map(({ row }) => row);

export const bytesOf = (picks: readonly Pick[]): number => memoryBytes(rowsOf(picks));

/** Whether the unit can be loaded with the list: with every row of it, ticked or not. */
export const fits = (picks: readonly Pick[]): boolean =>
  picks.length > 0 && picks.length <= MAX_FRAMES && bytesOf(picks) <= BRAM_BYTES;

/** As many rows as there is still room for; one that is too long gives way to those behind it. */
export function fitting(
  picks: readonly Pick[],
  offered: readonly GeneratorRow[],
): readonly GeneratorRow[] {
  let places = MAX_FRAMES - picks.length;
  let room = BRAM_BYTES - bytesOf(picks);
  return offered.filter((row) => {
    const bytes = memoryBytes([row]);
    if (places < 1 || bytes > room) return false;
    places -= 1;
    room -= bytes;
    return true;
  });
}

/**
 * The finished list. Time stamps of two sources know nothing of each other: where the sources meet,
 * the next row follows at once.
 */
export function inSequence(picks: readonly Pick[]): readonly GeneratorRow[] {
  const rows: GeneratorRow[] = [];
  let from = 0;
  for (const [place, { isNew }] of picks.entries()) {
    const next = picks[place + 1];
    if (next?.isNew === isNew) continue;
    const run = rowsOf(picks.slice(from, place + 1));
    rows.push(...(from > 0 ? stampedAfter(rows.at(-1), run) : run));
    from = place + 1;
  }
  return rows;
}
