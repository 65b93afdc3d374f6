/*
 * A CoAP request whose option bytes hold a step and a length: b1 is option 11, and 01 repeats it
 * for the second part.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "Put with two parts of a path",
      frame: udp(5683, join(fromHex("42 03 1234 a1b2 b1"), "a", [1], "b", [0x10, 0xff], "on")),
      layers: ["coap"],
      except: {
        "/coap/hdr": "tshark lists only the bits",
        "data-text-lines": "what the payload holds",
      },
    },
  ],
};
