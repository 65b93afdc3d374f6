/*
 * Two MACsec frames, one encrypted and one only authenticated, show how the secured data, the
 * check value and any padding become separate layers.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Hex text of 16 bytes, to be set into the `fromHex` templates.
 */
const ICV = "a5".repeat(16);

const ICV_LAYER = "tshark lists the check value in the layer before";

/**
 * A short length of 0 means at least 48 bytes are secured, as in the first frame. The second says
 * 08, so the check value starts after 8 bytes and the last 16 zeros are padding, data#2.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "MACsec, encrypted, with its channel",
      frame: ether(0x88e5, fromHex(`2c 00 00000007 001b213a4f5e 0001 ${"5a".repeat(48)} ${ICV}`)),
      layers: ["macsec", "data", "macsec_icv"],
      except: {
        "/macsec/tci": "tshark leaves the association number out",
        "/macsec/sci": "tshark lists the address and the port apart",
        "/macsec_icv": ICV_LAYER,
      },
    },
    {
      name: "MACsec, short and padded",
      frame: ether(
        0x88e5,
        join(fromHex(`01 08 00000007 9000 0000 0100 0700 ${ICV}`), new Uint8Array(16)),
      ),
      layers: ["macsec", "data", "macsec_icv", "data#2"],
      except: {
        "/macsec": "tshark counts the type of what is secured too",
        "/macsec_icv": ICV_LAYER,
        "/macsec_icv/icv": "tshark takes a padded frame's check value for payload",
        loop: "what is secured is shown by its size alone",
      },
    },
  ],
};
