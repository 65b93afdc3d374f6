/*
 * One idle message for UDP port 1090, whose length 00000010 counts all its 16 bytes.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "Foundation Fieldbus idle",
      frame: udp(1090, fromHex("01 80 05 03 00000007 00000010 0000002a")),
      layers: ["ff"],
    },
  ],
};
