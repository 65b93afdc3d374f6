/** The capability bits of a unit, in the words of the device library or else in our own. */

import { optionLegend } from "../main/capture.ts";
import type { CapabilityEntry } from "./shared/devices.ts";

export interface Capability extends CapabilityEntry {
  /** The unit has it. */
  present: boolean;
}

/** For a library that does not name its bits itself. */
export const CAPS: readonly CapabilityEntry[] = [
  entry("basic", 0x1, "Basic", "Features and capture"),
  entry("dualPorts", 0x2, "Dual ports", "The device has two network ports"),
  entry("spanMode", 0x4, "Span mode", "The device supports span mode"),
  entry("gps", 0x8, "GPS", "The device carries a timing board"),
  entry("update", 0x10, "Update", "The firmware can be updated"),
  entry("poe", 0x20, "PoE", "The device measures Power over Ethernet"),
  entry("sfp", 0x40, "SFP", "The device has SFP ports"),
  entry("filter", 0x80, "Filter", "The device filters in hardware"),
  entry("statsV1", 0x100, "Statistics V1", "The first statistics model"),
  entry("statsV2", 0x200, "Statistics V2", "The programmable counters"),
  entry("speedControl", 0x400, "Speed control", "The port speeds can be set"),
  entry("loopback", 0x800, "Loopback", "Each port can retransmit what it receives"),
  entry("phy88E3015", 0x2000, "PHY 88E3015", "Marvell 88E3015 copper PHY"),
  entry("phyVSC8641", 0x4000, "PHY VSC8641", "Vitesse VSC8641 copper PHY"),
  entry("pcapng", 0x8000, "PcapNG", "The device streams pcapng"),
  entry("slicingLength", 0x10000, "Slicing length", "The slice length can be changed"),
  entry("phyVSC8502", 0x20000, "PHY VSC8502", "Vitesse VSC8502 copper PHY"),
  entry("multiHw", 0x40000, "Multiple HW", "The device carries more than one firmware"),
  entry("fullFrames", 0x80000, "Capture full frames", "Frames are captured whole"),
  entry("ntpTimestamp", 0x100000, "NTP disciplined timestamps", "Timestamps can follow NTP"),
  entry("packetTypeFilter", 0x200000, "Packet type filter", "Frames can be filtered by type"),
  entry("pps5ns", 0x400000, "PPS resolution 5 ns", "PPS output resolves to 5 ns"),
  entry("pps8ns", 0x800000, "PPS resolution 8 ns", "PPS output resolves to 8 ns"),
  entry("autoneg10G1G", 0x1000000, "10G/1G autonegotiation", "The SFP speed negotiates"),
  entry("vlanFilter", 0x2000000, "VLAN filter", "Frames can be filtered by VLAN"),
  entry("cableDiag", 0x4000000, "Cable diagnostics", "The device measures its cable"),
];

function entry(key: string, bit: number, label: string, description: string): CapabilityEntry {
  return { key, bit, label, description };
}

export function legend(): readonly CapabilityEntry[] {
  return optionLegend() ?? CAPS;
}

/** Every capability there is, each with whether the mask has it. */
export function capsOf(mask: number | bigint): Capability[] {
  return legend().map((entry) => ({ ...entry, present: has(mask, entry.bit) }));
}

export function has(mask: number | bigint, bit: number | bigint): boolean {
  return (BigInt(mask) & BigInt(bit)) === BigInt(bit);
}
