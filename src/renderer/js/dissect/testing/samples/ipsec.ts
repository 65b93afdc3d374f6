/*
 * An ESP packet and an AH one; AH's 01 names ICMP as next, and its length 04 means (4 + 2) * 4 =
 * 24 bytes before it.
 */
import { fromHex, ipv4 } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "ESP",
      frame: ipv4(50, fromHex(`00001000 00000007 ${"a5".repeat(40)}`)),
      layers: ["esp"],
    },
    {
      name: "AH before a ping",
      frame: ipv4(
        51,
        fromHex(`01 04 0000 00001000 00000007 0102030405060708090a0b0c
          08 00 f7fd 0001 0001`),
      ),
      layers: ["ah", "icmp"],
    },
  ],
};
