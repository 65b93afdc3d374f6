/*
 * One PPPoE discovery broadcast with two tags, the first of them empty.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const TAGS = "tshark lists only the values of tags";

/**
 * The length 0x0c = 12 covers tags of 4 and 8 bytes, and the 28 zeros become data. Here our pppoe
 * matches tshark's pppoed, but pppoes in a session.
 */
export const samples: FamilySamples = {
  protos: { pppoe: "pppoed" },
  samples: [
    {
      name: "PPPoE initiation",
      frame: ether(
        0x8863,
        join(fromHex("11 09 0000 000c 0101 0000 0103 0004 0a0b0c0d"), new Uint8Array(28)),
        "ffffffffffff",
      ),
      layers: ["pppoe", "data"],
      except: {
        "/pppoe/vt": "tshark shows only the two numbers in it",
        "/pppoe/tag0": TAGS,
        "/pppoe/tag0/type": TAGS,
        "/pppoe/tag0/len": TAGS,
        "/pppoe/tag1": TAGS,
        "/pppoe/tag1/type": TAGS,
        "/pppoe/tag1/len": TAGS,
      },
    },
  ],
};
