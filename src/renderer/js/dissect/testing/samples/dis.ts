/*
 * Two DIS messages to port 3000, filled with zeros to the length their headers state.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The length covers the 12-byte header too: 0090 is 36 written bytes + 108 zeros = 144, and 0060
 * is 40 + 56 = 96.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "DIS entity state",
      frame: udp(
        3000,
        fromHex(`07 01 01 01 12345678 0090 00 00 0001 0002 0003 01 00
          01 02 00e1 01 01 01 00 01 02 00e1 01 01 01 00 ${"00".repeat(108)}`),
      ),
      layers: ["dis"],
    },
    {
      name: "DIS fire",
      frame: udp(
        3000,
        fromHex(`07 01 02 02 12345678 0060 00 00 0001 0002 0003 0001 0002 0004
          0001 0002 0005 0001 0002 0006 00000000 ${"00".repeat(56)}`),
      ),
      layers: ["dis"],
    },
  ],
};
