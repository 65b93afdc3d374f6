/** The endpoints of a unit's ports as the user set them, kept under the unit's MAC. */

import type { PerPort } from "../../core/shared/ports.ts";
import type { CutTunnel } from "../../core/shared/tunnel.ts";
import { readStored, writeStored } from "./storage.ts";

export interface EndpointSettings {
  enabled: boolean;
  /** As typed, like the VLAN. */
  ip: string;
  vlan: string;
  hw: boolean;
  pick: string;
  /** The tunnel that the port has cut last. */
  lastCut: CutTunnel | null;
}

export const AUTO = "auto";

const UNSET: EndpointSettings = {
  enabled: false,
  ip: "",
  vlan: "",
  hw: false,
  pick: AUTO,
  lastCut: null,
};

const keyOf = (mac: string) => `kv.tunnel.${mac}`;

/** Null without any. */
export function storedEndpoints(mac: string | null | undefined): PerPort<EndpointSettings> | null {
  try {
    const stored: unknown = JSON.parse((mac && readStored(keyOf(mac))) || "null");
    return Array.isArray(stored) ? [settingsFrom(stored[0]), settingsFrom(stored[1])] : null;
  } catch {
    return null; // not a text of ours
  }
}

/** Another program's text may hold anything. */
function settingsFrom(stored: Partial<Record<keyof EndpointSettings, unknown>> | null | undefined) {
  const { enabled, ip, vlan, hw, pick, lastCut } = { ...UNSET, ...stored };
  const texts = { ip: `${ip}`, vlan: `${vlan}`, pick: `${pick}` };
  return { ...texts, enabled: !!enabled, hw: !!hw, lastCut: isCut(lastCut) ? lastCut : null };
}

const isCut = (stored: unknown): stored is CutTunnel =>
  Array.isArray((stored as Partial<CutTunnel> | null)?.tunnel?.rules);

export const noEndpoints = (): PerPort<EndpointSettings> => [{ ...UNSET }, { ...UNSET }];

export function storeEndpoints(
  mac: string | null | undefined,
  endpoints: PerPort<EndpointSettings>,
): void {
  if (mac) writeStored(keyOf(mac), JSON.stringify(endpoints));
}
