import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "DCE/RPC read on a PROFINET device",
      frame: udp(
        34964,
        fromHex(`04 00 20 00 100000 00
                 0000a0de976cd11182710001002a0102 0100a0de976cd111827100a02442df7d
                 11223344556677888899aabbccddeeff 01000000 01000000 05000000
                 0500 ffff ffff 0400 0000 00 00 01020304`),
      ),
      layers: ["dcerpc", "data"],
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
