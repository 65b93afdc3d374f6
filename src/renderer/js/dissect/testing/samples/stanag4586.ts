/*
 * Supplies one STANAG 4586 message, which is not compared with tshark.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Length 0008 counts only the eight bytes at the end.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "STANAG 4586 message",
      frame: udp(4586, fromHex("0000 0008 0a000001 0b000002 0001 8000 0102030405060708")),
      layers: ["stanag4586"],
      unjudged: "tshark doesn't know STANAG 4586",
    },
  ],
};
