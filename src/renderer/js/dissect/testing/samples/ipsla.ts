/*
 * One IP SLA control request on UDP port 1967, naming port 4e20 = 20000 and a duration of 1388 =
 * 5000 ms.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "IP SLA control request",
      frame: udp(1967, fromHex("01 00 0034 00000001 0004 001c 0a000001 4e20 0000 00001388")),
      layers: ["ipsla"],
      unjudged: "tshark doesn't know IP SLA control",
    },
  ],
};
