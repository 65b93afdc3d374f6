/*
 * Supplies two SERCOS III telegrams, told apart by their first two bytes.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Forty zeros bring the payload to 46 bytes, the least an Ethernet frame carries.
 */
export const samples: FamilySamples = {
  protos: { sercosiii: "siii" },
  samples: [
    {
      name: "SERCOS III master telegram",
      frame: ether(0x88cd, fromHex(`20 00 a1b2c3d4 ${"00".repeat(40)}`)),
      layers: ["sercosiii"],
    },
    {
      name: "SERCOS III answer telegram on the secondary channel",
      frame: ether(0x88cd, fromHex(`c1 84 a1b2c3d4 ${"00".repeat(40)}`)),
      layers: ["sercosiii"],
    },
  ],
};
