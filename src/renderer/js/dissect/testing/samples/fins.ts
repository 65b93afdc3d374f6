/*
 * A FINS memory read, its answer and a run command on UDP port 9600. The answer swaps nodes 1 and
 * 2 and keeps the request's number 05, so the two pair up.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "FINS memory read",
      frame: udp(9600, fromHex("80 00 02 00 01 00 00 02 00 05 0101 82 0064 00 000a")),
      layers: ["omron"],
    },
    {
      name: "FINS memory read, answered",
      frame: udp(49152, fromHex("c0 00 02 00 02 00 00 01 00 05 0101 0000 1234 5678"), 9600),
      layers: ["omron"],
    },
    {
      name: "FINS run",
      frame: udp(9600, fromHex("80 00 02 00 01 00 00 02 00 06 0401 ffff 04")),
      layers: ["omron"],
    },
  ],
};
