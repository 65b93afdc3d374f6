/*
 * Supplies STUN request and response messages and TURN channel data, which share port 3478 and the
 * stun layer.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const AS_BYTES = "shown as bytes, not as a number";

/**
 * A value is filled to a multiple of four, but its own length leaves the filling out: "ag 01" says
 * 5 and takes 8. The message length does count it: 4 + 8 + 4 + 4 = 20, or 14 in hex.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "STUN binding request",
      frame: udp(
        3478,
        join(
          fromHex("0001 0014 2112a442 0102030405060708090a0b0c 8022 0005"),
          "ag 01",
          fromHex("000000 8028 0004 2cf00bde"),
        ),
      ),
      layers: ["stun"],
      except: {
        "/stun/attr0": "tshark counts the padding too",
        "/stun/attr1": AS_BYTES,
        "/stun/attr1/value": AS_BYTES,
      },
    },
    {
      name: "TURN channel data",
      frame: udp(3478, fromHex("4001 0008 0102030405060708")),
      layers: ["stun"],
      except: { "/stun": "tshark leaves out the data" },
    },
    {
      name: "STUN binding response",
      frame: udp(
        3478,
        fromHex("0101 000c 2112a442 0102030405060708090a0b0c 0001 0008 00 01 c000 0a000001"),
      ),
      layers: ["stun"],
      except: { "/stun/attr0/value": "tshark takes the value further apart" },
    },
  ],
};
