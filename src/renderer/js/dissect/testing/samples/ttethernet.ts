/*
 * Supplies a TTEthernet integration frame and the many places where tshark divides it differently.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const ADDRESSES = "tshark has a layer of its own for the addresses in this protocol";
const RESERVED = "tshark leaves out reserved bytes";

/**
 * The fields take 28 bytes, and 18 zeros fill the payload to Ethernet's least size of 46. Our
 * layer includes that padding, hence the exception for all of it.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "TTEthernet integration frame",
      frame: ether(
        0x891d,
        fromHex(
          `00000005 00000003 00000000 01 02 02 00 00000000 0000000012340000 ${"00".repeat(18)}`,
        ),
      ),
      layers: ["tte_pcf"],
      except: {
        "/eth": ADDRESSES,
        tte: ADDRESSES,
        "/tte_pcf": "tshark leaves out the padding",
        "/tte_pcf/rsv": RESERVED,
        "/tte_pcf/rsv2": RESERVED,
        "/tte_pcf/sd": "tshark lists its parts",
        "/tte_pcf/tc": "we show it as bytes",
      },
    },
  ],
};
