/*
 * Supplies SMB2 messages and NetBIOS session packets, with the port pair turned round for answers.
 * The three-byte length after the NetBIOS type counts what follows it, so it has to change with
 * the body.
 */
import { fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Builds the 64-byte header for the two negotiate messages; flags are four bytes in hex, low byte
 * first, and 01000000 marks a response.
 */
const headOf = (flags: string) => `fe534d42 4000 0000 00000000 0000 1f00 ${flags} 00000000
  0100000000000000 fffe0000 00000000 0000000000000000 00000000000000000000000000000000`;

const MESSAGE = "tshark counts the message";

/**
 * The negotiate request is 64 + 40 = 104 bytes, or 68 in hex. The pending answer writes its header
 * out because flags 03000000 put an 8-byte asynchronous number where headOf has the process and
 * tree. In the session request, both names take a length byte, 32 letters and a zero: 2 × 34 = 68,
 * or 44 in hex.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "SMB2 negotiate request",
      frame: tcp(
        445,
        fromHex(`00 000068 ${headOf("00000000")} 2400 0200 0100 0000 7f000000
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
      name: "SMB2 negotiate response",
      frame: tcp(
        49152,
        fromHex(`00 000080 ${headOf("01000000")} 4100 0100 1002 0000
          00112233445566778899aabbccddeeff 7f000000 00001000 00001000 00001000
          0000000000000000 0000000000000000 8000 0000 00000000`),
        445,
      ),
      layers: ["nbss", "smb2"],
      except: { "/nbss": MESSAGE, "/smb2/mid": "we show it as bytes" },
    },
    {
      name: "SMB2 change that is still to come",
      frame: tcp(
        49152,
        fromHex(`00 000049 fe534d42 4000 0100 03010000 0f00 0100 03000000 00000000
          0500000000000000 0800000000000000 0000000000000000 00000000000000000000000000000000
          0900 00 00 00000000 00`),
        445,
      ),
      layers: ["nbss", "smb2"],
      except: {
        "/nbss": MESSAGE,
        "/smb2/mid": "we show it as bytes",
        "/smb2/aid": "we show it as bytes",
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
