/*
 * One Ethernet frame of type 0x890f with CC-Link IE cyclic data, marked as unjudged by tshark.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "CC-Link IE cyclic data",
      frame: ether(0x890f, fromHex("01 20 00 02 0007 0008 0102030405060708")),
      layers: ["cclink_ie"],
      unjudged: "tshark doesn't know CC-Link IE",
    },
  ],
};
