/*
 * Four DTLS records to port 4433: two readable handshake messages in epoch 0 and two encrypted
 * records in epoch 1.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Lengths nest: the hello's 0036 = 54 is a 12-byte handshake header and 0x2a = 42 bytes of body.
 * In the second record 0013 = 19 is 12 + 7.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "DTLS client hello",
      frame: udp(
        4433,
        fromHex(`16 fefd 0000 000000000000 0036 01 00002a 0000 000000 00002a
          fefd ${"a5".repeat(32)} 00 00 0002 c02b 01 00`),
      ),
      layers: ["dtls"],
    },
    {
      name: "DTLS request to repeat the hello",
      frame: udp(
        4433,
        fromHex(`16 fefd 0000 000000000001 0013 03 000007 0000 000000 000007 fefd 04 01020304`),
      ),
      layers: ["dtls"],
    },
    {
      name: "Encrypted DTLS handshake",
      frame: udp(4433, fromHex(`16 fefd 0001 000000000000 0020 ${"5a".repeat(32)}`)),
      layers: ["dtls"],
    },
    {
      name: "DTLS application data",
      frame: udp(4433, fromHex(`17 fefd 0001 000000000005 0020 ${"5a".repeat(32)}`)),
      layers: ["dtls"],
    },
  ],
};
