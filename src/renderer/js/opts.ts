/**
 * What a unit can do: the device library's answer, one bit a question. The library publishes the
 * value of every bit by name; our own serve until it did.
 */

import { CAPABILITY, type CapabilityKey } from "../../core/shared/capability.ts";
import type { CapabilityEntry, DeviceInfo } from "../../core/shared/devices.ts";

/** The bits by the names that the pages ask by, under the library's own keys. */
const KEYS = {
  BASIC: "basic",
  DUAL_PORTS: "dualPorts",
  SPAN_MODE: "spanMode",
  GPS: "gps",
  UPDATE: "update",
  POE: "poe",
  SFP: "sfp",
  FILTER: "filter",
  STATS_V1: "statsV1",
  STATS_V2: "statsV2",
  SPEED_CONTROL: "speedControl",
  LOOPBACK: "loopback",
  PHY_88E3015: "phy88E3015",
  PHY_VSC8641: "phyVSC8641",
  PCAPNG: "pcapng",
  SLICING: "slicingLength",
  PHY_VSC8502: "phyVSC8502",
  MULTI_HW: "multiHw",
  FULL_FRAMES: "fullFrames",
  NTP_TIMESTAMP: "ntpTimestamp",
  PACKET_TYPE_FILTER: "packetTypeFilter",
  PPS_5NS: "pps5ns",
  PPS_8NS: "pps8ns",
  AUTONEG_10G_1G: "autoneg10G1G",
  VLAN_FILTER: "vlanFilter",
  CABLE_DIAG: "cableDiag",
} as const satisfies Readonly<Record<string, CapabilityKey>>;

type Name = keyof typeof KEYS;
const NAMED = Object.entries(KEYS) as [Name, CapabilityKey][];

/** Read at the moment of each test, never copied: the library's own values may arrive later. */
export const OPT = Object.fromEntries(
  NAMED.map(([name, key]) => [name, CAPABILITY[key]]),
) as Record<Name, number>;

type Capable = Partial<Pick<DeviceInfo, "opts" | "fpgaKind">> | null | undefined;

/** Whether the unit has every one of the bits. */
export function has(device: Capable, bits: number): boolean {
  return !!device && ((device.opts ?? 0) & bits) >>> 0 === bits;
}

/** The single-pair Ethernet board, whose ports, cable tester and generator differ. */
export function isSpe(device: Capable): boolean {
  return has(device, OPT.CABLE_DIAG) && !has(device, OPT.PHY_VSC8502);
}

/** False only for a unit that runs the generator firmware, which captures nothing. */
export function notGenerator(device: Capable): boolean {
  return device?.fpgaKind !== "generator";
}

/** Takes the library's value of every bit the window knows. */
export function adoptLegend(legend: readonly CapabilityEntry[] | null | undefined): void {
  for (const { key, bit } of legend ?? []) {
    const name = NAMED.find(([, known]) => known === key)?.[0];
    if (!name || OPT[name] === bit) continue;
    const [old, now] = [OPT[name], bit].map((value) => `0x${value.toString(16)}`);
    console.warn(`[opts] ${name} was ${old}, the library says ${now} - taking the library's`);
    OPT[name] = bit;
  }
}
