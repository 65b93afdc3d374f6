/*
 * Three EtherNet/IP messages: a session and unit data over TCP port 44818, and I/O over UDP port
 * 2222, which tshark files under enip too.
 */
import { fromHex, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Numbers are little-endian: 1600 is 22 bytes, 8 before the items and 8 + 6 of items. In the I/O
 * item b100 the first two of six bytes, 0900, are the sequence number 9, and the rest is data.
 */
export const samples: FamilySamples = {
  protos: { enip_io: "enip" },
  samples: [
    {
      name: "EtherNet/IP session with a readable context",
      frame: tcp(44818, fromHex("6500 0400 01000000 00000000 4142434445464748 00000000 0100 0000")),
      layers: ["enip"],
    },
    {
      name: "EtherNet/IP unit data",
      frame: tcp(
        44818,
        fromHex(
          `7000 1600 78563412 00000000 0000000000000000 00000000
           00000000 0000 0200 a100 0400 11223344 b100 0200 0500`,
        ),
      ),
      layers: ["enip"],
    },
    {
      name: "EtherNet/IP I/O",
      frame: udp(2222, fromHex("0200 0280 0800 11223344 07000000 b100 0600 0900 01020304")),
      layers: ["enip_io"],
      except: {
        "/enip_io/item0": "tshark lists an item's type in place of the item",
        "/enip_io/item1": "the same",
        "/enip_io/item1/cipseq": "tshark learns from the connection's opening that there is one",
        cipio: "the data of the connection",
      },
    },
  ],
};
