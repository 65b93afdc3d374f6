/*
 * BACnet messages over UDP: broadcast, routed, segmented, forwarded and a registration. The two
 * bytes after the first two count the whole message with its own header, so 000c stands for the 12
 * bytes of the Who-Is, and adding a byte to a message means raising them.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/** What tshark reads as the length of the header alone. */
const length = { "/bvlc/len": "tshark shows the header's size in place of the length" };

/**
 * The registration does not list `length`: its header, as tshark counts it, is all 6 bytes, which
 * is also the length in the message. An exception that does not differ is itself reported, so
 * adding it there would fail the comparison.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "BACnet Who-Is",
      frame: udp(47808, fromHex("81 0b 000c 01 20 ffff 00 ff 10 08")),
      layers: ["bvlc", "bacnet", "bacapp"],
      except: length,
    },
    {
      name: "BACnet readProperty between networks",
      frame: udp(
        47808,
        fromHex("81 0a 001b 01 2c 0005 02 0a0b 0006 01 0c fe 00 05 01 0c 0c00000001 1955"),
      ),
      layers: ["bvlc", "bacnet", "bacapp"],
      except: length,
    },
    {
      name: "BACnet segmented request",
      frame: udp(47808, fromHex("81 0a 0013 01 04 0e 75 02 00 04 0f 0c00000001 1955")),
      layers: ["bvlc", "bacnet", "bacapp"],
      except: {
        ...length,
        "/bacapp/maxseg": "two sizes in one byte, which tshark lists apart",
        "/bacapp/tag0": "tshark leaves a first segment's parameters to its reassembly",
        "/bacapp/tag1": "the same",
      },
    },
    {
      name: "BACnet forwarded I-Am",
      frame: udp(
        47808,
        fromHex("81 04 001a 0a010005 bac0 01 00 10 00 c402000001 2201e0 9103 2105"),
      ),
      layers: ["bvlc", "bacnet", "bacapp"],
      except: length,
    },
    {
      name: "BACnet foreign device registration",
      frame: udp(47808, fromHex("81 05 0006 003c")),
      layers: ["bvlc", "data"],
      except: { "/bvlc": "tshark counts the registration's time as part of the header" },
    },
  ],
};
