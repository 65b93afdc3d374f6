/*
 * One Matter message over UDP, for which tshark can give no verdict.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Numbers are little-endian: 3412 is session 0x1234 and 07000000 is counter 7.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Matter message",
      frame: udp(5540, fromHex("00 3412 00 07000000 0102030405060708090a0b0c0d0e0f10")),
      layers: ["matter"],
      unjudged: "tshark doesn't know Matter",
    },
  ],
};
