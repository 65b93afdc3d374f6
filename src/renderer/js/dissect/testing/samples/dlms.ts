/*
 * One DLMS get request on TCP port 4059, its wrapper counting 000d = 13 bytes; unjudged says why
 * tshark gives no comparison.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "DLMS get request",
      frame: tcp(4059, fromHex("0001 0010 0001 000d c0 01 c1 0001 0100000200ff 02 00")),
      layers: ["dlms"],
      unjudged: "tshark doesn't know DLMS",
    },
  ],
};
