/*
 * One GLBP hello on port 3222; the length 1c = 28 of its TLV counts the type and length bytes too,
 * and its timers are 3000 and 10000 ms.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "GLBP hello",
      frame: udp(
        3222,
        fromHex(`01 00 0001 0000 001b213a4f5e
          01 1c 00 20 00 64 0000 00000bb8 00002710 0000 0000 0a 0a 01 04 0a000064`),
        3222,
      ),
      layers: ["glbp"],
      except: { "glbp.tlv": "tshark has a layer for each of the TLVs" },
    },
  ],
};
