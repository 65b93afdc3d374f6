/** The senders behind the bursts of one or more seconds, as one list. */

import type { SenderRow } from "../core/shared/microburst.ts";
import { microseconds, tenths } from "./detectorclock.ts";

/** The same sender of several seconds becomes one row. */
export function foldSources(folded: Map<string, SenderRow>, rows: readonly SenderRow[]): void {
  for (const row of rows) {
    const key = row.multi ? "multi" : `${row.ip ?? ""}|${row.mac}`;
    const known = folded.get(key);
    folded.set(key, known ? joined(known, row) : row);
  }
}

function joined(known: SenderRow, row: SenderRow): SenderRow {
  // The higher load, compared without dividing.
  const harder =
    row.maxLoadBytes * known.maxLoadClocks > known.maxLoadBytes * row.maxLoadClocks ? row : known;
  return {
    ...known,
    bursts: known.bursts + row.bursts,
    satSum: known.satSum + row.satSum,
    satMin: Math.min(known.satMin, row.satMin),
    satMax: Math.max(known.satMax, row.satMax),
    bytesSum: known.bytesSum + row.bytesSum,
    bytesMin: Math.min(known.bytesMin, row.bytesMin),
    bytesMax: Math.max(known.bytesMax, row.bytesMax),
    clocksSum: known.clocksSum + row.clocksSum,
    maxLoadBytes: harder.maxLoadBytes,
    maxLoadClocks: harder.maxLoadClocks,
  };
}

export interface Sender {
  sender: string;
  bursts: number;
  /** How long its bursts kept the link saturated, µs. */
  flatMinUs: number;
  flatAvgUs: number;
  flatMaxUs: number;
  bytesAvg: number;
  loadPercent: number;
  maxLoadPercent: number;
}

/** Who saturated the link for longest comes first. */
export function sendersOf(rows: Iterable<SenderRow>, linkBytesPerClock: number): Sender[] {
  const load = (bytes: number, clocks: number) =>
    clocks === 0 ? 0 : tenths(Math.min(100, (100 * bytes) / (clocks * linkBytesPerClock)));
  return [...rows]
    .sort((a, b) => b.satSum - a.satSum)
    .map((row) => ({
      sender: row.multi ? "several sources" : (row.ip ?? row.mac),
      bursts: row.bursts,
      flatMinUs: microseconds(row.satMin),
      flatAvgUs: row.bursts === 0 ? 0 : microseconds(row.satSum / row.bursts),
      flatMaxUs: microseconds(row.satMax),
      bytesAvg: row.bursts === 0 ? 0 : Math.round(row.bytesSum / row.bursts),
      loadPercent: load(row.bytesSum, row.clocksSum),
      maxLoadPercent: load(row.maxLoadBytes, row.maxLoadClocks),
    }));
}
