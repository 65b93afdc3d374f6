/*
 * BGP messages in TCP segments, with no exceptions, so tshark has to agree on all that is
 * compared. The length after the marker counts the marker, too: a keepalive is 16 + 2 + 1 = 19
 * bytes, or 0013. Two messages in one segment give the second the key `bgp#2`.
 */
import { fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const MARKER = "ff".repeat(16);

export const samples: FamilySamples = {
  samples: [
    {
      name: "BGP open",
      frame: tcp(179, fromHex(`${MARKER} 0025 01 04 fde8 00b4 0a000001 08 02 06 01 04 0001 00 01`)),
      layers: ["bgp"],
    },
    {
      name: "BGP update and keepalive",
      frame: tcp(
        179,
        join(
          fromHex(`${MARKER} 0035 02 0004 180a0103 000e
            40 01 01 00 40 02 00 40 03 04 0a000001 180a0102 180a0104 180a0105`),
          fromHex(`${MARKER} 0013 04`),
        ),
      ),
      layers: ["bgp", "bgp#2"],
    },
    {
      name: "BGP notification",
      frame: tcp(179, fromHex(`${MARKER} 0015 03 06 02`)),
      layers: ["bgp"],
    },
  ],
};
