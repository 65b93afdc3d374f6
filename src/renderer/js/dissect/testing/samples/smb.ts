import { fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const HEAD = `fe534d42 4000 0000 00000000 0000 1f00 00000000 00000000
  0100000000000000 fffe0000 00000000 0000000000000000 00000000000000000000000000000000`;

const MESSAGE = "tshark counts the message";

export const samples: FamilySamples = {
  samples: [
    {
      name: "SMB2 negotiate request",
      frame: tcp(
        445,
        fromHex(`00 000068 ${HEAD} 2400 0200 0100 0000 7f000000
          00112233445566778899aabbccddeeff 0000000000000000 0202 1002`),
      ),
      layers: ["nbss", "smb2"],
      except: {
        "/nbss": MESSAGE,
        "/smb2/status": "in a request, tshark lists two other parts there",
        "/smb2/mid": "we show it as bytes",
        "/smb2/secmode": "tshark reads only its first byte",
        "/smb2/nctx": "tshark lists its parts",
      },
    },
    {
      name: "NetBIOS session keep-alive",
      frame: tcp(139, fromHex("85 000000")),
      layers: ["nbss"],
    },
    {
      name: "NetBIOS session request",
      frame: tcp(
        139,
        join(
          fromHex("81 000044 20"),
          "CKFDENECFDEFFCFGEFFCCACACACACACA\0",
          [32],
          "A".repeat(32),
          [0],
        ),
      ),
      layers: ["nbss", "data"],
      except: { "/nbss": MESSAGE },
    },
  ],
};
