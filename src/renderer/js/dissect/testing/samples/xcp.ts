/*
 * Supplies two XCP commands over UDP, neither compared with tshark.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const unjudged = "tshark doesn't know XCP";

/**
 * Length and counter come first, low byte first: 0200 0100 is length 2, counter 1.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "XCP connect",
      frame: udp(5555, fromHex("0200 0000 ff 00")),
      layers: ["xcp"],
      unjudged,
    },
    {
      name: "XCP upload",
      frame: udp(5555, fromHex("0200 0100 f5 04")),
      layers: ["xcp"],
      unjudged,
    },
  ],
};
