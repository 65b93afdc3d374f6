/*
 * One LDP hello over UDP checks our layer against tshark's.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The PDU length 0x1e = 30 counts from the router's ID on, the message length 0x14 = 20 from the
 * message ID on.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "LDP hello",
      frame: udp(
        646,
        fromHex(
          "0001 001e 0a000001 0000 0100 0014 00000001 0400 0004 000f 0000 0401 0004 0a000001",
        ),
      ),
      layers: ["ldp"],
    },
  ],
};
