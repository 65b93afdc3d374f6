/** What changes slowly is read on a period of its own and kept in between. */

import type { UnitEntry } from "./entry.ts";

/** Whether the ports run at 1 or 10 Gb/s. */
export const SPEED_PERIOD_MS = 5000;

/**
 * True when the group was never read for the unit or its period has passed. The host's clock may be
 * set back meanwhile, so periods are not taken from it.
 */
export function isDue({ dueAt }: UnitEntry, group: string, periodMs: number): boolean {
  const last = dueAt?.[group];
  return last === undefined || performance.now() - last >= periodMs;
}

/** The same; what is due then counts as read. */
export function due(entry: UnitEntry, group: string, periodMs: number): boolean {
  if (!isDue(entry, group, periodMs)) return false;
  entry.dueAt ??= {};
  entry.dueAt[group] = performance.now();
  return true;
}

/** The unit was just told to change it: the next reading looks again. */
export function renew(entry: UnitEntry, group: string): void {
  delete entry.dueAt?.[group];
}
