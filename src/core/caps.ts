/** The capability bits of a unit, in the words of the device library or else in our own. */

import { optionLegend } from "../main/capture.ts";
import { CAPABILITY, type CapabilityKey } from "./shared/capability.ts";
import type { CapabilityEntry } from "./shared/devices.ts";

/**
 * Made by capsOf for one mask; the entries of the legend carry no such flag, as they serve for any
 * mask.
 */
export interface Capability extends CapabilityEntry {
  /** The unit has it. */
  present: boolean;
}

/** For a library that does not name its bits itself. */
export const CAPS: readonly CapabilityEntry[] = [
  entry("basic", "Basic", "Features and capture"),
  entry("dualPorts", "Dual ports", "The device has two network ports"),
  entry("spanMode", "Span mode", "The device supports span mode"),
  entry("gps", "GPS", "The device carries a timing board"),
  entry("update", "Update", "The firmware can be updated"),
  entry("poe", "PoE", "The device measures Power over Ethernet"),
  entry("sfp", "SFP", "The device has SFP ports"),
  entry("filter", "Filter", "The device filters in hardware"),
  entry("statsV1", "Statistics V1", "The first statistics model"),
  entry("statsV2", "Statistics V2", "The programmable counters"),
  entry("speedControl", "Speed control", "The port speeds can be set"),
  entry("loopback", "Loopback", "Each port can retransmit what it receives"),
  entry("phy88E3015", "PHY 88E3015", "Marvell 88E3015 copper PHY"),
  entry("phyVSC8641", "PHY VSC8641", "Vitesse VSC8641 copper PHY"),
  entry("pcapng", "PcapNG", "The device streams pcapng"),
  entry("slicingLength", "Slicing length", "The slice length can be changed"),
  entry("phyVSC8502", "PHY VSC8502", "Vitesse VSC8502 copper PHY"),
  entry("multiHw", "Multiple HW", "The device carries more than one firmware"),
  entry("fullFrames", "Capture full frames", "Frames are captured whole"),
  entry("ntpTimestamp", "NTP disciplined timestamps", "Timestamps can follow NTP"),
  entry("packetTypeFilter", "Packet type filter", "Frames can be filtered by type"),
  entry("pps5ns", "PPS resolution 5 ns", "PPS output resolves to 5 ns"),
  entry("pps8ns", "PPS resolution 8 ns", "PPS output resolves to 8 ns"),
  entry("autoneg10G1G", "10G/1G autonegotiation", "The SFP speed negotiates"),
  entry("vlanFilter", "VLAN filter", "Frames can be filtered by VLAN"),
  entry("cableDiag", "Cable diagnostics", "The device measures its cable"),
];

/**
 * A function declaration is hoisted, so CAPS above can call this while the module loads; a const
 * arrow function in this place would throw there.
 */
function entry(key: CapabilityKey, label: string, description: string): CapabilityEntry {
  return { key, bit: CAPABILITY[key], label, description };
}

/**
 * Nothing is cached: the library is asked at each call, and its list replaces CAPS as a whole, not
 * entry by entry. Only null or undefined falls back to CAPS; an empty list would stand.
 */
export function legend(): readonly CapabilityEntry[] {
  return optionLegend() ?? CAPS;
}

/** Every capability there is, each with whether the mask has it. */
export function capsOf(mask: number | bigint): Capability[] {
  // Each entry is copied, so those shared in CAPS stay unchanged. Bits of the mask that the legend
  // does not name are left out of the result.
  return legend().map((entry) => ({ ...entry, present: has(mask, entry.bit) }));
}

/**
 * Asks for all the bits given, not just one of them: a mask of 0x45 has 0x44, but not 0x48, as
 * 0x08 is missing. A bit of 0 is in every mask.
 */
export function has(mask: number | bigint, bit: number | bigint): boolean {
  // Both sides become BigInt because & throws on a mix of the two types, and on plain numbers
  // would keep only the low 32 bits.
  return (BigInt(mask) & BigInt(bit)) === BigInt(bit);
}
