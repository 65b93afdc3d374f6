/**
 * The port whose link a scan drops for a moment, by running it at 1 Gb/s: it goes back to 10 Gb/s
 * while the note stands, whatever has become of the scan.
 */

import * as capture from "../main/capture.ts";
import { unitNotes } from "./basics/unitnotes.ts";
import type { PerPort, PortIndex } from "./shared/ports.ts";

export const droppedLink = unitNotes<{ readonly port: number }>("dropped-link");

/** Somebody chose the port's speed, or that of both: it stays. */
export function speedChosen(mac: string | null, port?: number): void {
  const noted = droppedLink.find(mac)?.port;
  if (port === undefined || port === noted) droppedLink.remove(mac);
}

/** Whether each cage is meant to run at 1 Gb/s; null for a unit that has none or does not tell. */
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
