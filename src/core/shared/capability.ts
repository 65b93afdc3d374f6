/**
 * The capability bits of a unit under the device library's own keys, for a library that does not
 * publish them itself.
 */
const BITS = {
  basic: 0x1,
  dualPorts: 0x2,
  spanMode: 0x4,
  gps: 0x8,
  update: 0x10,
  poe: 0x20,
  sfp: 0x40,
  filter: 0x80,
  statsV1: 0x100,
  statsV2: 0x200,
  speedControl: 0x400,
  loopback: 0x800,
  phy88E3015: 0x2000,
  phyVSC8641: 0x4000,
  pcapng: 0x8000,
  slicingLength: 0x10000,
  phyVSC8502: 0x20000,
  multiHw: 0x40000,
  fullFrames: 0x80000,
  ntpTimestamp: 0x100000,
  packetTypeFilter: 0x200000,
  pps5ns: 0x400000,
  pps8ns: 0x800000,
  autoneg10G1G: 0x1000000,
  vlanFilter: 0x2000000,
  cableDiag: 0x4000000,
};

export type CapabilityKey = keyof typeof BITS;

export const CAPABILITY: Readonly<Record<CapabilityKey, number>> = BITS;
