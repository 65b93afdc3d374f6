/*
 * One loopback reply, whose 16-bit numbers are sent least significant byte first, hence `le`.
 */
import { ether, join, le } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "Loopback reply",
      frame: ether(0x9000, join(le(2, 0), le(2, 1), le(2, 0x1234), "data")),
      layers: ["loop"],
    },
  ],
};
