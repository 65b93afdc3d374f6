/*
 * An EIGRP hello and an update, sent as IP protocol 88 to a group address.
 */
import { fromHex, ipv4 } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";
import { inetSummed } from "../sums.ts";

const PARTS = "tshark takes the value further apart";

/**
 * The 2 for inetSummed is the checksum's offset, zero in the hex. In the update, prefix length 18
 * is 24 bits, so just the three bytes 0a0102 of the network follow and the TLV is 001c = 28 long.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "EIGRP hello",
      frame: ipv4(
        88,
        inetSummed(
          fromHex(`02 05 0000 00000000 00000000 00000000 0000 0064
            0001 000c 01 00 01 00 00 00 000f 0004 0008 0c 04 01 02`),
          2,
        ),
        "e000000a",
      ),
      layers: ["eigrp"],
      except: { "/eigrp/tlv0/value": PARTS, "/eigrp/tlv1/value": PARTS },
    },
    {
      name: "EIGRP update",
      frame: ipv4(
        88,
        inetSummed(
          fromHex(`02 01 0000 00000008 00000007 00000006 0000 0064
            0102 001c 00000000 00002800 00000100 0005dc 00 ff 01 00 00 18 0a0102`),
          2,
        ),
        "e000000a",
      ),
      layers: ["eigrp"],
      except: { "/eigrp/tlv0/value": PARTS },
    },
  ],
};
