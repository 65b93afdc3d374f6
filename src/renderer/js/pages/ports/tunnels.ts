/** Tunnel endpoints exist only where each port is a tap of its own. */

import { readStored, writeStored } from "../../storage.ts";

/** Switches both off, and has the unit's stored settings say so. */
export async function endTunnels(id: number, mac: string | null | undefined): Promise<void> {
  for (const port of [0, 1]) await kelvane.tunnelSet(id, port, { enabled: false });
  if (!mac) return;
  const key = `kv.tunnel.${mac}`;
  try {
    const stored: unknown = JSON.parse(readStored(key) ?? "null");
    if (!Array.isArray(stored)) return;
    const off = stored.map((endpoint: object) => ({ ...endpoint, enabled: false }));
    writeStored(key, JSON.stringify(off));
  } catch {
    // not a text of ours
  }
}
