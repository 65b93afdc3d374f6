/*
 * One NetBIOS name query over UDP, from and to port 137.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The length 0x20 fits the 32 letters: a name has 16 bytes, each written as two letters.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "NetBIOS query for a master browser",
      frame: udp(
        137,
        join(
          fromHex("1234 0110 0001 0000 0000 0000 20"),
          "FHEPFCELEHFCEPFFFACACACACACACABN",
          fromHex("00 0020 0001"),
        ),
        137,
      ),
      layers: ["nbns"],
    },
  ],
};
