/*
 * Two HART-IP messages, over UDP and TCP; 000d = 13 counts the 8-byte header, and the closing 82
 * is the XOR of the command's other bytes.
 */
import { fromHex, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "HART-IP session",
      frame: udp(5094, fromHex("01 00 00 00 0001 000d 01 00007530")),
      layers: ["hart_ip"],
    },
    {
      name: "HART-IP command",
      frame: tcp(5094, fromHex("01 00 03 00 0002 000d 02 80 00 00 82")),
      layers: ["hart_ip"],
    },
  ],
};
