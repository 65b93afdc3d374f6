/*
 * CAPWAP control messages, plain and over DTLS. The first byte tells them apart: 01 has a DTLS
 * record behind its four-byte header. In both, what follows the header is expected as plain data.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "CAPWAP discovery request",
      frame: udp(5246, fromHex("00 10 0200 0000 0000 00000001 00 0008 00 0014 0001 01")),
      layers: ["capwap", "data"],
      except: {
        "/capwap": "tshark counts the message",
        "/capwap/rid_wbid": "tshark lists its parts",
      },
    },
    {
      name: "CAPWAP control over DTLS",
      frame: udp(5246, fromHex("01 000000 17 fefd 0001 000000000001 0003 010203")),
      layers: ["capwap", "data"],
      except: { "/capwap": "tshark counts the message", dtls: "we show it as data" },
    },
  ],
};
