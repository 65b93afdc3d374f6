/*
 * Supplies WebSocket frames with the three forms of length, on a port that tshark must be told
 * about.
 */
import { fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const HEADER = "tshark counts only the header";
const LENGTH = "tshark has a field of its own for the longer form";

/**
 * In 85 the top bit announces a mask and the rest is the length 5. Values 7e and 7f mean that the
 * length follows in two or eight bytes: 00c8 is 200.
 */
export const samples: FamilySamples = {
  decodeAs: ["tcp.port==6000,websocket"],
  samples: [
    {
      name: "WebSocket text, masked",
      frame: tcp(6000, fromHex("81 85 37fa213d 7f9f4d5158")),
      layers: ["websocket"],
      except: { "/websocket": HEADER },
    },
    {
      name: "WebSocket text of 200 bytes",
      frame: tcp(49152, join(fromHex("81 7e 00c8"), "x".repeat(200)), 6000),
      layers: ["websocket"],
      except: { "/websocket": HEADER, "/websocket/plen": LENGTH },
    },
    {
      name: "WebSocket binary with a 64-bit length",
      frame: tcp(49152, join(fromHex("82 7f 0000000000000004 01020304")), 6000),
      layers: ["websocket"],
      except: { "/websocket": HEADER, "/websocket/plen": LENGTH },
    },
  ],
};
