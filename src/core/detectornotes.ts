/**
 * What `kelvane-cmd` has set of a unit's microburst detectors. An open Manager keeps the choice of its
 * own user, and would undo what it knows nothing of.
 */

import { unitNotes } from "./basics/unitnotes.ts";
import type { PortIndex } from "./shared/ports.ts";

const notes = [
  unitNotes<{ readonly on: boolean }>("detector-a"),
  unitNotes<{ readonly on: boolean }>("detector-b"),
] as const;

export function noteDetector(mac: string | null, port: PortIndex, on: boolean): void {
  notes[port].leave(mac, { on });
}

/** Null when it has set nothing since the last choice in a window. */
export const notedDetector = (mac: string | null, port: PortIndex): boolean | null =>
  notes[port].find(mac)?.on ?? null;

export function forgetDetectors(mac: string | null): void {
  for (const each of notes) each.remove(mac);
}
