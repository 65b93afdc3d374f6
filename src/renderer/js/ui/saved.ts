/**
 * What a unit was last told to keep for its next start. Many units cannot say, so the window
 * remembers each Save it made and compares with that.
 */

import type { DeviceInfo } from "../../../core/shared/devices.ts";
import { readStored, writeStored } from "../storage.ts";

export type Unit = Partial<Pick<DeviceInfo, "mac" | "name">> | null | undefined;

/** Which of a unit's records: its features, or one of its three filters. */
export type SavedKind = "features" | "types" | "field" | "dpi";

const key = (unit: Unit, what: SavedKind) =>
  `kv.saved.${unit?.mac || unit?.name || "device"}.${what}`;

/** The record as text, its members in one order whoever wrote them. */
function canon(record: object): string {
  return JSON.stringify(Object.fromEntries(Object.entries(record).sort(byName)));
}

const byName = ([a]: [string, unknown], [b]: [string, unknown]) => (a < b ? -1 : 1);

function pick(record: object, fields?: readonly string[]): object {
  if (!fields) return record;
  return Object.fromEntries(Object.entries(record).filter(([name]) => fields.includes(name)));
}

/** Compares the given fields, or all of them. */
export const sameRecord = (a: object, b: object, fields?: readonly string[]): boolean =>
  canon(pick(a, fields)) === canon(pick(b, fields));

/** Called after a Save whose write and save both went through, with what the unit then held. */
export function rememberSaved(
  unit: Unit,
  what: SavedKind,
  record: object | null | undefined,
): void {
  if (record) writeStored(key(unit, what), canon(record));
}

/** Null when there is nothing to compare with. A page compares only the fields it owns. */
export function matchesSaved(
  unit: Unit,
  what: SavedKind,
  record: object | null | undefined,
  fields?: readonly string[],
): boolean | null {
  const text = readStored(key(unit, what));
  if (!record || text === null) return null;
  try {
    const saved: unknown = JSON.parse(text);
    if (typeof saved !== "object" || saved === null) return null;
    return sameRecord(saved, record, fields);
  } catch {
    return null; // not a text of ours
  }
}

/** Asks the unit itself first; null when neither it nor the window knows. */
export async function differsFromSaved(
  unit: Unit,
  what: SavedKind,
  live: object | null | undefined,
  askDevice: () => Promise<object | null>,
  fields?: readonly string[],
): Promise<boolean | null> {
  if (!live) return null;
  const saved = await askDevice().catch(() => null);
  if (saved) return !sameRecord(saved, live, fields);
  const same = matchesSaved(unit, what, live, fields);
  return same === null ? null : !same;
}
