/*
 * Two DCE/RPC datagrams to port 34964, one per byte order, each with the layers it splits into;
 * except gives, by path or name, the reason where tshark reads a frame differently.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The byte after the two flag bytes sets the order: 10 is little-endian, 00 big. So the first
 * length, 5400, is 84: 20 bytes of arguments and a block of 4 + 0x3c = 64. The second has length 0
 * and thus no data layer.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "DCE/RPC read on a PROFINET device",
      frame: udp(
        34964,
        fromHex(`04 00 20 00 100000 00
                 0000a0de976cd11182710001002a0102 0100a0de976cd111827100a02442df7d
                 11223344556677888899aabbccddeeff 01000000 01000000 05000000
                 0200 ffff ffff 5400 0000 00 00
                 00100000 40000000 40000000 00000000 40000000
                 0009 003c 01 00 0001 112233445566778899aabbccddeeff00 00000000 0000 8000
                 0000 aff0 00001000 00000000000000000000000000000000 0000000000000000`),
      ),
      layers: ["dcerpc", "data"],
      except: {
        "/dcerpc": "tshark counts the body as part of the layer",
        pn_io_device: "the body is shown by its count",
      },
    },
    {
      name: "DCE/RPC working, big-endian",
      frame: udp(
        34964,
        fromHex(`04 04 08 00 000000 00
                 dea000006c97d11182710001002a0102 dea000026c9711d1827100a02442df7d
                 11223344556677888899aabbccddeeff 00000001 00000001 00000005
                 0005 ffff ffff 0000 0000 00 00`),
      ),
      layers: ["dcerpc"],
    },
  ],
};
