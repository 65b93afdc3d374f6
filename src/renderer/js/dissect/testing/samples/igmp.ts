/*
 * IGMP queries and reports of versions 2 and 3, sent as IP protocol 2.
 */
import { fromHex, ipv4 } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";
import { inetSummed } from "../sums.ts";

/**
 * The checksum covers the whole message and sits at byte 2, zero in the hex.
 */
const igmp = (hex: string, group: string) => ipv4(2, inetSummed(fromHex(hex), 2), group);

const TENTHS = "shown in seconds, by tshark in tenths";

/**
 * From 80 up the response time is a float: cf has mantissa 0x10 + 15 = 31 and exponent 4, so 31 <<
 * (4 + 3) = 3968 tenths. In the last report, 02 01 0003 announces three sources and one extra
 * word, 01020304.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "IGMPv2 query",
      frame: igmp("11 64 0000 ef010101", "ef010101"),
      layers: ["igmp"],
      except: { "/igmp/mrt": TENTHS },
    },
    {
      name: "IGMPv3 query that gives 396.8 s",
      frame: igmp("11 cf 0000 ef010101 0a 7d 0001 0a000001", "ef010101"),
      layers: ["igmp"],
      except: { "/igmp/mrt": TENTHS },
    },
    {
      name: "IGMPv2 report",
      frame: igmp("16 00 0000 ef010101", "ef010101"),
      layers: ["igmp"],
    },
    {
      name: "IGMPv3 report of two groups",
      frame: igmp(
        `22 00 0000 0000 0002
         02 01 0003 ef010101 0a000001 0a000002 0a000003 01020304
         04 00 0000 ef010102`,
        "e0000016",
      ),
      layers: ["igmp"],
    },
  ],
};
