/**
 * What a unit can do: the device library's answer, one bit a question. The library publishes the
 * value of every bit by name; our own serve until it did.
 */

import { CAPABILITY } from "../../core/shared/capability.ts";
import type { CapabilityEntry, DeviceInfo } from "../../core/shared/devices.ts";

/** Read at the moment of each test, never copied: the library's own values may arrive later. */
export const OPT = {
  BASIC: CAPABILITY.basic,
  DUAL_PORTS: CAPABILITY.dualPorts,
  SPAN_MODE: CAPABILITY.spanMode,
  GPS: CAPABILITY.gps,
  UPDATE: CAPABILITY.update,
  POE: CAPABILITY.poe,
  SFP: CAPABILITY.sfp,
  FILTER: CAPABILITY.filter,
  STATS_V1: CAPABILITY.statsV1,
  STATS_V2: CAPABILITY.statsV2,
  SPEED_CONTROL: CAPABILITY.speedControl,
  LOOPBACK: CAPABILITY.loopback,
  PHY_88E3015: CAPABILITY.phy88E3015,
  PHY_VSC8641: CAPABILITY.phyVSC8641,
  PCAPNG: CAPABILITY.pcapng,
  SLICING: CAPABILITY.slicingLength,
  PHY_VSC8502: CAPABILITY.phyVSC8502,
  MULTI_HW: CAPABILITY.multiHw,
  FULL_FRAMES: CAPABILITY.fullFrames,
  NTP_TIMESTAMP: CAPABILITY.ntpTimestamp,
  PACKET_TYPE_FILTER: CAPABILITY.packetTypeFilter,
  PPS_5NS: CAPABILITY.pps5ns,
  PPS_8NS: CAPABILITY.pps8ns,
  AUTONEG_10G_1G: CAPABILITY.autoneg10G1G,
  VLAN_FILTER: CAPABILITY.vlanFilter,
  CABLE_DIAG: CAPABILITY.cableDiag,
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
