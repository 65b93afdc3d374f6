/*
 * Two HomePlug AV requests. Zeros fill both to Ethernet's shortest payload of 46 bytes, 6 + 40 and
 * 5 + 41, and protos gives tshark's name for the layer.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  protos: { homeplug: "homeplug-av" },
  samples: [
    {
      name: "HomePlug AV version request",
      frame: ether(0x88e1, join(fromHex("00 00a0 00b052"), new Uint8Array(40)), "00b052000001"),
      layers: ["homeplug"],
    },
    {
      name: "HomePlug AV network request, version 1",
      frame: ether(0x88e1, join(fromHex("01 3860 1007"), new Uint8Array(41)), "00b052000001"),
      layers: ["homeplug"],
    },
  ],
};
