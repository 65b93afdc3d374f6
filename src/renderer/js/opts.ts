/**
 * What a unit can do: the device library's answer, one bit a question. The library publishes the
 * value of every bit by name; the values written here serve until it did.
 */

import type { CapabilityEntry, DeviceInfo } from "../../core/shared/devices.ts";

/** Read at the moment of each test, never copied: the library's own values may arrive later. */
export const OPT = {
  BASIC: 0x1,
  DUAL_PORTS: 0x2,
  SPAN_MODE: 0x4,
  GPS: 0x8,
  UPDATE: 0x10,
  POE: 0x20,
  SFP: 0x40,
  FILTER: 0x80,
  STATS_V1: 0x100,
  STATS_V2: 0x200,
  SPEED_CONTROL: 0x400,
  LOOPBACK: 0x800,
  PHY_88E3015: 0x2000,
  PHY_VSC8641: 0x4000,
  PCAPNG: 0x8000,
  SLICING: 0x10000,
  PHY_VSC8502: 0x20000,
  MULTI_HW: 0x40000,
  FULL_FRAMES: 0x80000,
  NTP_TIMESTAMP: 0x100000,
  PACKET_TYPE_FILTER: 0x200000,
  PPS_5NS: 0x400000,
  PPS_8NS: 0x800000,
  AUTONEG_10G_1G: 0x1000000,
  VLAN_FILTER: 0x2000000,
  CABLE_DIAG: 0x4000000,
};

const LIBRARY_KEYS: ReadonlyMap<string, keyof typeof OPT> = new Map([
  ["basic", "BASIC"],
  ["dualPorts", "DUAL_PORTS"],
  ["spanMode", "SPAN_MODE"],
  ["gps", "GPS"],
  ["update", "UPDATE"],
  ["poe", "POE"],
  ["sfp", "SFP"],
  ["filter", "FILTER"],
  ["statsV1", "STATS_V1"],
  ["statsV2", "STATS_V2"],
  ["speedControl", "SPEED_CONTROL"],
  ["loopback", "LOOPBACK"],
  ["phy88E3015", "PHY_88E3015"],
  ["phyVSC8641", "PHY_VSC8641"],
  ["pcapng", "PCAPNG"],
  ["slicingLength", "SLICING"],
  ["phyVSC8502", "PHY_VSC8502"],
  ["multiHw", "MULTI_HW"],
  ["fullFrames", "FULL_FRAMES"],
  ["ntpTimestamp", "NTP_TIMESTAMP"],
  ["packetTypeFilter", "PACKET_TYPE_FILTER"],
  ["pps5ns", "PPS_5NS"],
  ["pps8ns", "PPS_8NS"],
  ["autoneg10G1G", "AUTONEG_10G_1G"],
  ["vlanFilter", "VLAN_FILTER"],
  ["cableDiag", "CABLE_DIAG"],
]);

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
    const name = LIBRARY_KEYS.get(key);
    if (!name || OPT[name] === bit) continue;
    const [old, now] = [OPT[name], bit].map((value) => `0x${value.toString(16)}`);
    console.warn(`[opts] ${name} was ${old}, the library says ${now} - taking the library's`);
    OPT[name] = bit;
  }
}
