/*
 * PROFINET frames of ethertype 0x8892: four DCP messages for finding and setting up stations, and
 * one of cyclic data. The leading frame ID decides between the pn_dcp and pn_rt layers.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const FRAME_ID = "tshark gives the frame ID a layer of its own, and the padding none";
/**
 * A get request lists bare pairs of option and suboption, without a length: 4 bytes hold two of
 * them.
 */
const PAIR = "tshark lists only the two numbers";

/**
 * A block of odd length is followed by a fill byte that only the outer length counts. The name
 * "station" makes 4 + 7 = 11 bytes, yet the header says 000c = 12, and the first zero of the
 * padding serves as the twelfth. A set request's block length includes the two-byte qualifier: 2 +
 * 3 = 5. Cyclic data ends with its counter and status, so the zeros go before them.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Identify request for a name",
      frame: ether(
        0x8892,
        join(fromHex("fefe 05 00 01000001 0001 000c 0202 0007"), "station", new Uint8Array(23)),
        "010ecf000000",
      ),
      layers: ["pn_dcp"],
      except: { "/pn_dcp": FRAME_ID, pn_rt: FRAME_ID },
    },
    {
      name: "Get request for two options",
      frame: ether(
        0x8892,
        join(fromHex("fefd 03 00 01000002 0000 0004 0202 0102"), new Uint8Array(30)),
      ),
      layers: ["pn_dcp"],
      except: { "/pn_dcp/blk0": PAIR, "/pn_dcp/blk1": PAIR, "/pn_dcp": FRAME_ID, pn_rt: FRAME_ID },
    },
    {
      name: "Set request and its qualifier",
      frame: ether(
        0x8892,
        join(fromHex("fefd 04 00 01000003 0000 000a 0202 0005 0001"), "tap", new Uint8Array(25)),
      ),
      layers: ["pn_dcp"],
      except: {
        "/pn_dcp/blk0/val": "tshark splits off the qualifier",
        "/pn_dcp": FRAME_ID,
        pn_rt: FRAME_ID,
      },
    },
    {
      name: "Refused response",
      frame: ether(0x8892, join(fromHex("fefd 04 05 01000001 0000 0000"), new Uint8Array(34))),
      layers: ["pn_dcp"],
      except: { "/pn_dcp": FRAME_ID, pn_rt: FRAME_ID },
    },
    {
      name: "Cyclic data",
      frame: ether(
        0x8892,
        join(fromHex("8001 8080 0102"), new Uint8Array(36), fromHex("1234 35 00")),
      ),
      layers: ["pn_rt"],
      except: { "/pn_rt/cyclic": "tshark has a layer for it", pn_io: "the cyclic data" },
    },
  ],
};
