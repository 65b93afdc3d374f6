/** Tunnel endpoints exist only where each port is a tap of its own. */

import { BOTH } from "../../../../core/shared/ports.ts";
import { storedEndpoints, storeEndpoints } from "../../tunnelsettings.ts";

/** Switches both off, and has the unit's stored settings say so. */
export async function endTunnels(id: number, mac: string | null | undefined): Promise<void> {
  for (const port of BOTH) await kelvane.tunnelSet(id, port, { enabled: false });
  const stored = storedEndpoints(mac);
  if (!stored) return;
  for (const endpoint of stored) endpoint.enabled = false;
  storeEndpoints(mac, stored);
}
