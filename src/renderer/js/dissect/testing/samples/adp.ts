/*
 * One AVDECC frame with its identifiers and lengths written out by hand. The number f838 packs 31
 * in its upper five bits and 56 in the lower eleven, the count of bytes after the first 12 of 68.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const BYTES = "we show the identifier as bytes";

export const samples: FamilySamples = {
  protos: { adp: "ieee17221" },
  samples: [
    {
      name: "AVDECC entity available",
      frame: ether(
        0x22f0,
        fromHex(`fa 00 f838 0200000000010001 0200000000020002 00008588 0002 4801 0003 4801
          00000001 00000005 020000fffe000003 00 000000 0001 0000 0000000000000000 00000000`),
        "91e0f0010000",
      ),
      layers: ["adp"],
      except: {
        "/adp/vt": "tshark lists its two parts",
        "/adp/entity": BYTES,
        "/adp/model": BYTES,
        "/adp/gptp": BYTES,
        ieee1722: "the subtype, which is in our layer",
      },
    },
  ],
};
