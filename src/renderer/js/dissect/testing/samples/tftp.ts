/*
 * Supplies a TFTP read request and a data block.
 */
import { be, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The zero before 1428 is written \x00 because \0 followed by a digit is a syntax error in a
 * module.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "TFTP read request with an option",
      frame: udp(69, join(be(2, 1), "boot.img\0octet\0blksize\x001428\0")),
      layers: ["tftp"],
    },
    {
      name: "TFTP data block",
      frame: udp(69, join(be(2, 3), be(2, 7), "payload")),
      layers: ["tftp"],
      except: { "/tftp": "tshark leaves the block's data out of the layer" },
    },
  ],
};
