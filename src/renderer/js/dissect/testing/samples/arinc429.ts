/*
 * A single four-byte ARINC 429 word in a UDP datagram, marked as one that tshark cannot judge.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "ARINC 429 word",
      frame: udp(4317, fromHex("c1158de4")),
      layers: ["arinc429"],
      unjudged: "tshark doesn't know ARINC 429",
    },
  ],
};
