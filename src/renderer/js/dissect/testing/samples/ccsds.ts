/*
 * One CCSDS packet, whose length 0009 is one less than its ten data bytes; c007 packs 3 and 7.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  decodeAs: ["udp.port==52001,ccsds"],
  samples: [
    {
      name: "CCSDS telemetry packet",
      frame: udp(52001, fromHex("0064 c007 0009 01020304050607080910")),
      layers: ["ccsds"],
      except: { "/ccsds/seq": "tshark lists its two parts" },
    },
  ],
};
