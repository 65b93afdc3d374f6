/*
 * BFD control packets without and with a password. The fourth byte counts the whole packet: 0x18
 * is 24, and 0x21 is 33 with the password section's 9 bytes.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The first byte packs three bits and five: 0x21 is 1 and 1.
 */
const except = { "/bfd/vd": "tshark lists only the two numbers in it" };

export const samples: FamilySamples = {
  samples: [
    {
      name: "BFD control",
      frame: udp(3784, fromHex("20 c0 03 18 00000001 00000002 0007a120 000f4240 00000000")),
      layers: ["bfd"],
      except,
    },
    {
      name: "BFD control with a password, many hops away",
      frame: udp(
        4784,
        fromHex("21 64 03 21 00000001 00000002 0007a120 000f4240 0000c350 01 09 01 736563726574"),
      ),
      layers: ["bfd"],
      except,
    },
  ],
};
