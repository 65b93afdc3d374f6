/*
 * QUIC packets with long headers of versions 1 and 2, and one with a short header that can't be
 * judged alone.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const except = { "/quic/hdr": "tshark shows only the parts of the byte" };

/**
 * Lengths are variable-size integers whose top two bits give their size: 4040 is 64 in two bytes,
 * 80000004 is 4 in four. The type bits depend on the version: 3 is a retry in version 1, but a
 * handshake in version 2. A retry has no length; its last 16 bytes are the integrity tag.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "QUIC initial",
      frame: udp(443, fromHex(`c3 00000001 08 0001020304050607 00 00 4040 ${"a5".repeat(64)}`)),
      layers: ["quic"],
      except,
    },
    {
      name: "QUIC initial with a token",
      frame: udp(
        443,
        fromHex(`c3 00000001 08 0001020304050608 04 0a0b0c0d 80000004 01020304 4040
          ${"a5".repeat(64)}`),
      ),
      layers: ["quic"],
      except,
    },
    {
      name: "QUIC handshake of version 2",
      frame: udp(443, fromHex(`f3 6b3343cf 04 00010203 04 04050607 4020 ${"a5".repeat(32)}`)),
      layers: ["quic"],
      except,
    },
    {
      name: "QUIC retry",
      frame: udp(443, fromHex(`f0 00000001 04 00010203 04 04050607 aabbcc ${"a5".repeat(16)}`)),
      layers: ["quic"],
      except,
    },
    {
      name: "QUIC with a short header",
      frame: udp(443, fromHex(`43 ${"5a".repeat(40)}`)),
      layers: ["quic"],
      unjudged: "tshark tells it only from the connection's first packets",
    },
  ],
};
