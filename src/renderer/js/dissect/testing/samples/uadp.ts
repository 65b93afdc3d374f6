/*
 * Supplies UADP messages sent directly over Ethernet and over UDP.
 */
import { ether, fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const unjudged = "tshark doesn't know UADP";

/**
 * With two writers, the sizes 0400 0400 precede the messages; with one, no size is given. The
 * publisher's name has a four-byte length, low byte first.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "UADP message of two writers",
      frame: ether(
        0xb62c,
        fromHex(`f1 01 0700 0f 0100 10000000 0100 0500 02 0100 0200
          0400 0400 01 0100 0a 01 0100 0b`),
      ),
      layers: ["uadp"],
      unjudged,
    },
    {
      name: "UADP message of a named publisher with a class",
      frame: udp(
        4840,
        fromHex(`b1 8c 00 04000000 706c6331 00112233445566778899aabbccddeeff 01 0100 01 0100 0a`),
      ),
      layers: ["uadp"],
      unjudged,
    },
  ],
};
