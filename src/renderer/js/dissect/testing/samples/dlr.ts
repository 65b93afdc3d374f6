/*
 * Two DLR frames, a beacon and a neighbour check, each sent to its own group address.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The beacon's 00000190 and 000007a8 are its interval and timeout, 400 and 1960 microseconds.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "DLR beacon",
      frame: ether(
        0x80e1,
        fromHex(`02 01 01 00 0a000001 00000007 01 00 00000190 000007a8 ${"00".repeat(20)}`),
        "01216c000001",
      ),
      layers: ["dlr"],
    },
    {
      name: "DLR neighbour check",
      frame: ether(
        0x80e1,
        fromHex(`02 01 02 01 0a000001 00000007 ${"00".repeat(34)}`),
        "01216c000002",
      ),
      layers: ["dlr"],
    },
  ],
};
