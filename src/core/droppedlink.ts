/**
 * The port whose link a scan drops for a moment, by running it at 1 Gb/s: it goes back to 10 Gb/s
 * while the note stands, whatever has become of the scan.
 */

import { unitNotes } from "./basics/unitnotes.ts";

export const droppedLink = unitNotes<{ readonly port: number }>("dropped-link");

/** Somebody chose the port's speed, or that of both: it stays. */
export function speedChosen(mac: string | null, port?: number): void {
  const noted = droppedLink.find(mac)?.port;
  if (port === undefined || port === noted) droppedLink.remove(mac);
}
