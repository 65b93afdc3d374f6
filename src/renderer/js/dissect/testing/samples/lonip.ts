/*
 * One LonTalk packet in UDP, of which only the carrier gets a layer in tshark's sense.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The length 0x1c = 28 covers the 20 bytes of header and the 8 carried.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "LonTalk over IP",
      frame: udp(
        1628,
        fromHex("001c 01 01 00 00 0000 00000001 00000002 00000003 01 30 01 82 02 00 11 22"),
      ),
      layers: ["cnip"],
      except: { "/cnip": "tshark leaves out the packet carried", lon: "the packet carried" },
    },
  ],
};
