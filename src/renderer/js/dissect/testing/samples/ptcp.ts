/*
 * Two PTCP frames for clock synchronisation, a delay request and a follow-up, built from a shared
 * header and blocks.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const HEAD = "000000000000000000000000 0007 0000 0000000a";
/**
 * The block header has 7 bits of type and 9 of length: 0216 is type 1 with 22 bytes, a 6-byte
 * address and a 16-byte ID.
 */
const SUBDOMAIN = "0216 020000000001 00112233445566778899aabbccddeeff";

const FRAME_ID = "tshark has a layer of its own for the frame ID";
const PARTS = "tshark takes the value apart";

/**
 * The zeros 0000 at the end of both frames are the end block.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "PTCP delay request",
      frame: ether(0x8892, fromHex(`ff40 ${HEAD} 0c06 020000000001 0000`), "0180c200000e"),
      layers: ["pn_ptcp"],
      except: { "/pn_ptcp": FRAME_ID, pn_rt: FRAME_ID },
    },
    {
      name: "PTCP follow-up",
      frame: ether(
        0x8892,
        fromHex(`ff20 ${HEAD} ${SUBDOMAIN} 040a 0001 65920080 00001234 0000`),
        "010ecf000420",
      ),
      layers: ["pn_ptcp"],
      except: {
        "/pn_ptcp": FRAME_ID,
        pn_rt: FRAME_ID,
        "/pn_ptcp/blk0/value": PARTS,
        "/pn_ptcp/blk1/value": PARTS,
      },
    },
  ],
};
