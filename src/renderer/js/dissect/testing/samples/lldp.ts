/*
 * One LLDP announcement with two organisation-specific blocks, whose content we show as it is and
 * tshark takes apart.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * A block starts with 7 bits of type and 9 of length: fe08 is type 127 with 8 bytes. Blocks count
 * from 0, so these two are tlv4 and tlv5.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Neighbour with a PROFINET port",
      frame: ether(
        0x88cc,
        join(
          fromHex("0207 04 020000000001 0405 05"),
          "port",
          fromHex("0602 0078 0a03"),
          "tap",
          fromHex("fe08 000ecf 02 0000 0000 fe09 00120f 01 03 6c01 0010 0000"),
        ),
        "0180c200000e",
      ),
      layers: ["lldp"],
      except: {
        "/lldp/tlv4/oui": "the digits are hexadecimal",
        "/lldp/tlv5/oui": "the digits are hexadecimal",
        "/lldp/tlv4/info": "tshark takes it apart",
        "/lldp/tlv5/info": "tshark takes it apart",
      },
    },
  ],
};
