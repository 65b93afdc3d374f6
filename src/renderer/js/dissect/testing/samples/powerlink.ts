/*
 * The cyclic frames of Ethernet POWERLINK: start of cycle, poll request and poll response. Zeros
 * fill each to 46 bytes, the smallest Ethernet payload, and must shrink if a frame's content
 * grows.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The byte 12 means version 1.2, one digit in each half.
 */
const VERSION = "tshark shows both digits as one number";
const PAYLOAD = "tshark shows it as a number";

/**
 * The payload's size is little-endian, so 0400 is 4 bytes and 0200 is 2; the zeros behind them are
 * padding.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Start of cycle",
      frame: ether(
        0x88ab,
        join(fromHex("01 ff f0 00 80 00 0100000002000000 0300000000000000"), new Uint8Array(24)),
      ),
      layers: ["epl"],
      except: {
        "/epl/flags2": "tshark leaves out the reserved byte",
        "/epl/reltime": "the digits are hexadecimal, in the order of the bytes",
      },
    },
    {
      name: "Poll request",
      frame: ether(
        0x88ab,
        join(fromHex("03 05 f0 00 01 00 12 00 0400 01020304"), new Uint8Array(32)),
      ),
      layers: ["epl"],
      except: { "/epl/pdov": VERSION, "/epl/payload": PAYLOAD },
    },
    {
      name: "Poll response",
      frame: ether(0x88ab, join(fromHex("04 ff 05 00 01 09 12 00 0200 0102"), new Uint8Array(34))),
      layers: ["epl"],
      except: {
        "/epl/flags2": "tshark lists only the bits",
        "/epl/pdov": VERSION,
        "/epl/payload": PAYLOAD,
      },
    },
  ],
};
