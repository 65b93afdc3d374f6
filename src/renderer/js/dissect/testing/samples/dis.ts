import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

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
  ],
};
