/*
 * Supplies a connection request, its confirmation and a data frame on port 3389, with the layers
 * expected and the reasons for differences from tshark.
 */
import { fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const NIBBLE = "tshark shows the upper half of the byte";

/**
 * The request's cookie is cut to 23 characters before CRLF is added, so the parts make 4 + 7 + 25
 * + 8 = 44 bytes, the 2c in the TPKT length. A longer name would need new lengths.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "RDP connection request",
      frame: tcp(
        3389,
        join(
          fromHex("0300002c 27 e0 0000 1234 00"),
          "Cookie: mstshash=operator\r\n".slice(0, 23),
          "\r\n",
          fromHex("01 00 0800 03000000"),
        ),
      ),
      layers: ["tpkt", "cotp", "rdp"],
      except: { "/cotp/pdu": NIBBLE, "/rdp/len": "tshark reads only its first byte" },
    },
    {
      name: "RDP connection confirm",
      frame: tcp(49152, fromHex("03000013 0e d0 1234 5678 00 02 00 0800 02000000"), 3389),
      layers: ["tpkt", "cotp"],
      except: { "/cotp/pdu": NIBBLE, rdp: "only a request is taken apart" },
    },
    {
      name: "RDP data",
      frame: tcp(3389, fromHex("0300000c 02 f0 80 04 01 00 01 00")),
      layers: ["tpkt", "cotp", "data"],
      except: { "/cotp/pdu": NIBBLE, t125: "we show it as data" },
    },
  ],
};
