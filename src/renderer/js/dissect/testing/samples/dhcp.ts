/*
 * One DHCP discover from port 68 to 67, with the reason why its options differ from tshark's.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const TYPE = "tshark shows the option's number, which our name holds";

/**
 * The 202 zeros complete the hardware address (10), server name (64) and boot file (128), so the
 * cookie 63825363 lands at byte 236. Five options precede the closing ff.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Discover",
      frame: udp(
        67,
        join(
          fromHex("01 01 06 00 12345678 0003 8000 00000000 00000000 00000000 00000000"),
          fromHex("020000000001"),
          new Uint8Array(202),
          fromHex("63825363 350101 3204c0000207 0c03"),
          "tap",
          fromHex("3704 0103060f 3d07 01 020000000001 ff 000000"),
        ),
        68,
      ),
      layers: ["dhcp"],
      except: {
        "/dhcp/opt0": TYPE,
        "/dhcp/opt1": TYPE,
        "/dhcp/opt2": TYPE,
        "/dhcp/opt3": TYPE,
        "/dhcp/opt4": TYPE,
      },
    },
  ],
};
