/*
 * Supplies VRRP advertisements of versions 2 and 3, the latter over IPv4 and IPv6.
 */
import { fromHex, ipv4, ipv6, withSum } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";
import { inetSummed } from "../sums.ts";

const GROUP = "e0000012";

/**
 * Version 2 sums only its own message, so the sum is written before wrapping. Version 3 also
 * covers the addresses and needs the finished frame.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "VRRPv2 advertisement",
      frame: ipv4(
        112,
        inetSummed(fromHex("21 05 64 02 00 01 0000 0a000064 0a000065 0000000000000000"), 6),
        GROUP,
      ),
      layers: ["vrrp"],
    },
    {
      name: "VRRPv3 advertisement",
      frame: withSum(ipv4(112, fromHex("31 05 64 01 0064 0000 0a000064"), GROUP), 6),
      layers: ["vrrp"],
    },
    {
      name: "VRRPv3 advertisement over IPv6",
      frame: withSum(
        ipv6(112, fromHex("31 05 64 01 0064 0000 fe80 0000 0000 0000 0000 0000 0000 0064")),
        6,
      ),
      layers: ["vrrp"],
    },
  ],
};
