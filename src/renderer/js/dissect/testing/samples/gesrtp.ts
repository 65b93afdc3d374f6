/*
 * One SRTP request to TCP port 18245: 10 written bytes and 46 zeros make the 56 of its header.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "SRTP request",
      frame: tcp(18245, fromHex(`02 00 0500 00000000 0000 ${"00".repeat(46)}`)),
      layers: ["srtp"],
      unjudged: "tshark knows another protocol of this name",
    },
  ],
};
