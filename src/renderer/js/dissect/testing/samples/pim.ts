/*
 * PIM hellos over IPv4 and IPv6 and a register message, mainly to cover the three ways in which
 * the checksum is formed.
 */
import { fromHex, ipv4, ipv6, join, withSum } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";
import { inetSummed } from "../sums.ts";

const ALL_ROUTERS = "e000000d";
/**
 * The checksum at offset 2 is left zero, to be filled in for each IP version.
 */
const HELLO = "20 00 0000 0001 0002 0069 0013 0004 00000001 0014 0004 12345678";

const AS_BYTES = "shown as bytes, not as a number";
const except = { "/pim/opt0/value": AS_BYTES, "/pim/opt2/value": AS_BYTES };

/**
 * Over IPv6 the sum includes the addresses, so it needs the built packet. A register sums only its
 * first 8 bytes, hence `join` comes after `inetSummed`.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "PIM hello",
      frame: ipv4(103, inetSummed(fromHex(HELLO), 2), ALL_ROUTERS),
      layers: ["pim"],
      except,
    },
    {
      name: "PIM hello over IPv6",
      frame: withSum(ipv6(103, fromHex(HELLO)), 2),
      layers: ["pim"],
      except,
    },
    {
      name: "PIM register",
      frame: ipv4(
        103,
        join(
          inetSummed(fromHex("21 00 0000 00000000"), 2),
          fromHex("4500 0018 0001 0000 40 fd 7fe5 0a000001 ef010101 abcd0102"),
        ),
      ),
      layers: ["pim"],
    },
  ],
};
