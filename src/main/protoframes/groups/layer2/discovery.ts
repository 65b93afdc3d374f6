import {
  ascii,
  type Bytes,
  cat,
  ciscoSnap,
  fill,
  hex,
  IP,
  ip4b,
  layout,
  llcFrame,
  lldpFrame,
  MAC,
  summed,
  type Template,
  tlv,
  u16,
  u32,
} from "../../prim.ts";

const SWITCH = "switch-1";
const PORT = "Gi1/0/1";
const DOMAIN = "lab";

const cisco = (protocol: number, payload: Buffer): Buffer =>
  llcFrame(hex("01 00 0C CC CC CC"), ciscoSnap(protocol), payload);

/** An entry of Cisco's protocols, whose length counts its own head. */
const entry = (type: number, value: Bytes): Buffer => cat(u16(type), u16(4 + value.length), value);

/** Of an even length: odd ones have a sum that only Cisco knows. */
const cdp = (): Buffer =>
  summed(
    layout({
      version: 2,
      seconds: 180,
      checksum: u16(0),
      device: entry(1, ascii(SWITCH)),
      // One address, by the number that IP has in a network layer's header.
      addresses: entry(2, cat(u32(1), hex("01 01 CC 0004"), ip4b(IP.router))),
      port: entry(3, ascii(PORT)),
      capabilities: entry(4, u32(0x28)),
      software: entry(5, ascii("Prepared frames")),
      platform: entry(6, ascii("Test generator")),
      nativeVlan: entry(0x0a, u16(1)),
      fullDuplex: entry(0x0b, [1]),
    }),
    2,
  );

/** It wants a trunk, and 802.1Q on it. */
const dtp = (): Buffer =>
  layout({
    version: 1,
    domain: entry(1, ascii(`${DOMAIN}\0`)),
    status: entry(2, [0x03]),
    type: entry(3, [0xa5]),
    neighbour: entry(4, MAC.router),
  });

const vtp = (): Buffer =>
  layout({
    version: 2,
    summary: 1,
    followers: 0,
    domainLength: DOMAIN.length,
    domain: ascii(DOMAIN.padEnd(32, "\0")),
    revision: u32(7),
    updater: ip4b(IP.router),
    time: ascii("250904153320"),
    digest: fill(16, 0x57b),
  });

const udld = (): Buffer =>
  summed(
    layout({
      versionAndProbe: 0x21,
      flags: 0,
      checksum: u16(0),
      device: entry(1, ascii("GEN000001")),
      port: entry(2, ascii(PORT)),
      neighbours: entry(3, u32(0)),
      interval: entry(4, [15]),
      timeout: entry(5, [5]),
      name: entry(6, ascii(SWITCH)),
      sequence: entry(7, u32(1)),
    }),
    2,
  );

/** Text that people read, what the station is, where it is managed, and its port's VLAN and speed. */
const described = (): Buffer =>
  lldpFrame(
    tlv(4, ascii("Uplink")),
    tlv(6, ascii("Prepared frames, one at a time")),
    tlv(7, hex("0014 0004")),
    tlv(8, cat([5, 1], ip4b(IP.client), [2], u32(1), [0])),
    tlv(127, hex("0080C2 01 0001")),
    tlv(127, hex("00120F 01 03 6C01 001E")),
  );

export const DISCOVERY: readonly Template[] = [
  { id: "lldp-full", name: "LLDP with management address, VLAN and speed", build: described },
  { id: "cdp", name: "CDP", build: () => cisco(0x2000, cdp()) },
  { id: "dtp", name: "DTP", build: () => cisco(0x2004, dtp()) },
  { id: "vtp", name: "VTP summary advertisement", build: () => cisco(0x2003, vtp()) },
  { id: "udld", name: "UDLD probe", build: () => cisco(0x0111, udld()) },
];
