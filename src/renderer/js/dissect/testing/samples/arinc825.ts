/*
 * A single ARINC 825 frame with eight data bytes in a UDP datagram, marked as unjudged by tshark.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "ARINC 825 frame",
      frame: udp(4318, fromHex("01 01 08120505 08 0102030405060708")),
      layers: ["arinc825"],
      unjudged: "tshark doesn't know ARINC 825",
    },
  ],
};
