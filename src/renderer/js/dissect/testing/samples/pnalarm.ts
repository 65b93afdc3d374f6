/*
 * Two PROFINET alarm frames: a bare acknowledgement and a notification with a data block.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const FRAME_ID = "tshark has a layer of its own for the frame ID";

/**
 * The lengths nest: 001a = 26 covers the whole block, 0016 = 22 what follows the block's own
 * length. Our pn_rta is compared with tshark's pn_io.
 */
export const samples: FamilySamples = {
  protos: { pn_rta: "pn_io" },
  samples: [
    {
      name: "PROFINET alarm acknowledged",
      frame: ether(0x8892, fromHex("fe01 0001 0002 13 01 ffff fffe 0000")),
      layers: ["pn_rta"],
      except: { "/pn_rta": FRAME_ID, pn_rt: FRAME_ID },
    },
    {
      name: "PROFINET alarm notification",
      frame: ether(
        0x8892,
        fromHex(`fc01 0001 0002 11 11 fffe ffff 001a
          0001 0016 01 00 0001 00000000 0001 0001 00000010 00000011 8000`),
      ),
      layers: ["pn_rta"],
      except: { "/pn_rta": FRAME_ID, pn_rt: FRAME_ID },
    },
  ],
};
