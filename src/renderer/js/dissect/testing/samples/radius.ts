/*
 * Builds one RADIUS request over UDP and names the layer expected from it.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Length 002c is 44: a 20-byte header, then attributes of 7, 6, 6 and 5 bytes.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "RADIUS access request",
      frame: udp(
        1812,
        join(
          fromHex(`01 07 002c ${"a5".repeat(16)} 01 07`),
          "alice",
          fromHex("04 06 0a000001 05 06 00000003 20 05"),
          "sw1",
        ),
      ),
      layers: ["radius"],
    },
  ],
};
