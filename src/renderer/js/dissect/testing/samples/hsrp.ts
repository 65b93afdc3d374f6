/*
 * Three HSRP messages on UDP port 1985. hello builds the UDP header by hand and takes the
 * destination group, which the version 2 sample sets to its own.
 */
import { be, fromHex, ipv4, join, withSum } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/** Tshark knows the protocol only when it is sent to all routers. */
function hello(payload: Uint8Array, routers = "e0000002"): Uint8Array {
  // Both ports, a length that counts these 8 header bytes, and a zero checksum to be filled in.
  const head = [...be(2, 1985), ...be(2, 1985), ...be(2, 8 + payload.length), 0, 0];
  // The checksum is at byte 6 of the UDP header. It also covers the IP addresses, so it comes
  // after ipv4 has set them.
  return withSum(ipv4(17, join(head, payload), routers), 6);
}

export const samples: FamilySamples = {
  samples: [
    {
      name: "HSRP hello of the active router",
      frame: hello(join(fromHex("00 00 10 03 0a 78 01 00"), "cisco\0\0\0", fromHex("0a000001"))),
      layers: ["hsrp"],
    },
    {
      name: "HSRP advertisement",
      frame: hello(fromHex("00 03 0001 000a 01 00 0000 0002 00000000")),
      layers: ["hsrp"],
    },
    {
      name: "HSRP hello of version 2",
      frame: hello(
        fromHex(`01 28 02 00 06 04 0001 001b213a4f5e 00000078 00000bb8 00002710
          0a000001 000000000000000000000000`),
        "e0000066",
      ),
      layers: ["hsrp"],
    },
  ],
};
