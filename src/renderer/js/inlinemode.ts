/** What goes with making one inline link of a unit's two taps, whatever its ports are. */

import { BOTH } from "../../core/shared/ports.ts";
import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import { cardTitle, subtitle, switchLine } from "./ui.ts";

/** The head of the card with the switch. */
export const linkModeHead = () => [
  cardTitle("LINK MODE"),
  subtitle("Any change on this page takes effect on the network link immediately."),
];

export const spanSwitch = (onChange: (span: boolean) => void) =>
  switchLine(
    "SPAN mode",
    "Treat the two ports as independent taps instead of one inline link.",
    false,
    onChange,
  );

/** In one write: a port that sends back what it receives would cut the link. */
export function putInline(into: DeviceFeatures): void {
  into.InlineMode = 1;
  into.Loopback = 0;
}

/** None may go on sending into a live link. A unit refuses to stop the kind that it does not have. */
export async function stopGenerators(id: number): Promise<void> {
  for (const port of BOTH) {
    await kelvane.phyGenStop(id, port);
    await kelvane.pktgenStop(id, port);
  }
}
