import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "SLMP batch read",
      frame: udp(5007, fromHex("5000 00 ff ff03 00 0c00 1000 0104 0000 640000 a8 0a00")),
      layers: ["slmp"],
      unjudged: "tshark doesn't know SLMP",
    },
  ],
};
