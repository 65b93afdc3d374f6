/*
 * Two MRP frames, a ring test and a topology change, whose blocks we group and tshark lists flat.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The closing blocks of both frames: a common block of 0x12 = 18 bytes with sequence number 7,
 * then the end block. They become tlv1 and tlv2 behind the frame's own tlv0.
 */
const COMMON = "01 12 0007 00112233445566778899aabbccddeeff 00 00";

const BLOCK = "tshark has no field around a block";

export const samples: FamilySamples = {
  protos: { mrp: "pn_mrp" },
  samples: [
    {
      name: "MRP test",
      frame: ether(
        0x88e3,
        fromHex(`0001 02 12 8000 020000000001 0000 0001 0003 00001234 ${COMMON}`),
        "01154e000001",
      ),
      layers: ["mrp"],
      except: { "/mrp/tlv0": BLOCK, "/mrp/tlv1": BLOCK, "/mrp/tlv2": BLOCK },
    },
    {
      name: "MRP topology change",
      frame: ether(0x88e3, fromHex(`0001 03 0a 8000 020000000001 000a ${COMMON}`), "01154e000002"),
      layers: ["mrp"],
      except: { "/mrp/tlv0": BLOCK, "/mrp/tlv1": BLOCK, "/mrp/tlv2": BLOCK },
    },
  ],
};
