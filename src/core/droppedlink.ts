/**
 * The first eye scan after a unit's start runs the port at 1 Gb/s for a moment, which drops its
 * link. A note of the port stands until it is back at 10 Gb/s. If the device host dies before that,
 * or the unit refuses, the port is set back when a device host next finds the unit.
 */

import * as capture from "../main/capture.ts";
import { unitNotes } from "./basics/unitnotes.ts";
import type { PerPort, PortIndex } from "./shared/ports.ts";

export const droppedLink = unitNotes<{ readonly port: number }>("dropped-link");

/**
 * Takes note that a user has set the speed of this port, or of both where none is given. The end of a scan
 * then does not undo that choice.
 */
export function speedChosen(mac: string | null, port?: number): void {
  const noted = droppedLink.find(mac)?.port;
  if (port === undefined || port === noted) droppedLink.remove(mac);
}

/**
 * Whether the user wants each cage at 1 Gb/s. A port that runs so only because of a scan counts as one at
 * 10 Gb/s. Null for a unit that has no cages or does not tell.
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
