/**
 * The hosts of all ready-made frames. No network has them: the addresses are those set aside for
 * documentation, and the MAC addresses are locally administered.
 */

import { cat, hex, u16 } from "./bytes.ts";

export const MAC = {
  /** Opens every conversation. */
  client: hex("02 4B 56 00 00 01"),
  /** The far end: web, calls, tunnels. */
  server: hex("02 4B 56 00 00 02"),
  /** The gateway, which also answers pings, leases addresses and collects logs. */
  router: hex("02 4B 56 00 00 FE"),
  bcast: hex("FF FF FF FF FF FF"),
  ptp: hex("01 1B 19 00 00 00"),
  /** The nearest bridge, for LLDP and the 802.1AS clocks. */
  lldp: hex("01 80 C2 00 00 0E"),
  /** The group of an IPv6 neighbour whose address ends in these three bytes. */
  v6mcast: (...last: readonly [number, number, number]) => cat(hex("33 33 FF"), last),
};

export const IP = {
  client: "198.51.100.10",
  server: "203.0.113.20",
  router: "198.51.100.1",
  dns: "198.51.100.53",
  ptpGroup: "224.0.1.129",
  any: "0.0.0.0",
  bcast: "255.255.255.255",
};

export const V6 = {
  client: "2001:db8:51::10",
  server: "2001:db8:113::20",
  router: "2001:db8:51::1",
  /** What neighbours on one link call each other, made of their MAC addresses. */
  clientLink: "fe80::4b:56ff:fe00:1",
  routerLink: "fe80::4b:56ff:fe00:fe",
};

/** The server's name, under a domain that nobody can register. */
export const HOST = "www.kelvane.test";

/** When all of it happens, in seconds since 1970. */
export const NOW = 1757000000;

export const ip4b = (address: string): Buffer => Buffer.from(address.split(".").map(Number));

export function ip6b(address: string): Buffer {
  const [before = [], after = []] = address
    .split("::")
    .map((side) => (side === "" ? [] : side.split(":")));
  const zeros = Array<string>(8 - before.length - after.length).fill("0");
  return cat(...[...before, ...zeros, ...after].map((group) => u16(Number.parseInt(group, 16))));
}
