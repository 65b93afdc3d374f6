/*
 * Supplies SOME/IP messages on ports that tshark must be told about, including two messages in one
 * TCP segment, which give two layers.
 */
import { fromHex, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The length counts from the request number on: 8 bytes plus the payload, so 0c means 4 of
 * payload. For service discovery it is 8 + 8 + 32 + 4 + 12 = 64, or 40 in hex.
 */
export const samples: FamilySamples = {
  decodeAs: ["udp.port==30490,someip", "udp.port==30501,someip", "tcp.port==30501,someip"],
  samples: [
    {
      name: "SOME/IP event",
      frame: udp(30501, fromHex("1234 8001 0000000c 0000 0001 01 01 02 00 01020304")),
      layers: ["someip"],
    },
    {
      name: "SOME/IP requests",
      frame: tcp(
        30501,
        fromHex(
          "1234 0001 00000009 0001 0001 01 01 00 00 07 1234 0002 00000008 0001 0002 01 01 80 00",
        ),
      ),
      layers: ["someip", "someip#2"],
    },
    {
      name: "SOME/IP-SD offer and subscription",
      frame: udp(
        30490,
        fromHex(`ffff 8100 00000040 0000 0001 01 01 02 00 c0 000000 00000020
                 01 00 00 10 1234 0001 01 000003 00000002
                 06 00 00 10 1234 0001 01 000003 0005 0010
                 0000000c 0009 04 00 c0a8000a 00 11 7725`),
      ),
      layers: ["someip", "someipsd"],
    },
  ],
};
