/** The user's own names for the units, kept by MAC. */

import { readStored, writeStored } from "../storage.ts";

const ALIAS_KEY = "kv.alias.";

export const loadAlias = (mac: string | null): string | null =>
  mac === null ? null : readStored(ALIAS_KEY + mac);

/** Null takes the name away. */
export function saveAlias(mac: string | null, name: string | null): void {
  if (mac !== null) writeStored(ALIAS_KEY + mac, name);
}
