/**
 * An eye scan drops a port's link for a moment by running the port at 1 Gb/s. It leaves a note of
 * that port, and removes the note when the port is back at 10 Gb/s. Where the scan died in between,
 * the next device host finds the note and sets the port back.
 */

import * as capture from "../main/capture.ts";
import { unitNotes } from "./basics/unitnotes.ts";
import type { PerPort, PortIndex } from "./shared/ports.ts";

export const droppedLink = unitNotes<{ readonly port: number }>("dropped-link");

/** Somebody has chosen a speed for this port, or for both: nobody may set it back after that. */
export function speedChosen(mac: string | null, port?: number): void {
  const noted = droppedLink.find(mac)?.port;
  if (port === undefined || port === noted) droppedLink.remove(mac);
}

/**
 * Whether each cage is meant to run at 1 Gb/s: a port that only a scan has set so is not. Null for a
 * unit that has no cages or does not tell.
 */
export function cageSpeeds(unit: {
  readonly handle: number;
  readonly mac: string | null;
}): PerPort<boolean> | null {
  const dropped = droppedLink.find(unit.mac)?.port;
  const read = (port: PortIndex) => capture.speedMode10G(unit.handle, port);
  const a = read(0);
  const b = a === null ? null : read(1);
  return a === null || b === null ? null : [a && dropped !== 0, b && dropped !== 1];
}
