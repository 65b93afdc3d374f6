/*
 * OSPF packets of versions 2 and 3, sent straight over IP as protocol 89. The version 2 samples
 * differ in authentication and carry their checksums written out; version 3 gets its sum from
 * `withSum`.
 */
import { fromHex, ipv4, ipv6, withSum } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const ALL_ROUTERS = "e0000005";

/**
 * The length field doesn't count a digest: the second hello says 0x2c = 44, though 60 bytes are
 * sent, and its own checksum is zero. Its authentication field reads key 1, 0x10 = 16 bytes of
 * digest, sequence number 7. For version 3 the sum also covers the IPv6 addresses, so `withSum`
 * works on the built packet; 12 is the checksum's offset in the OSPF header.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "OSPFv2 hello with a password",
      frame: ipv4(
        89,
        fromHex(`02 01 0034 0a000001 00000000 ca8c 0001 7365637265740000
          ffffff00 000a 02 01 00000028 0a000001 0a000002 0a000002 0a000003`),
        ALL_ROUTERS,
      ),
      layers: ["ospf"],
    },
    {
      name: "OSPFv2 hello with a digest behind it",
      frame: ipv4(
        89,
        fromHex(`02 01 002c 0a000001 00000000 0000 0002 0000 01 10 00000007
          ffffff00 000a 02 01 00000028 0a000001 0a000002
          00112233445566778899aabbccddeeff`),
        ALL_ROUTERS,
      ),
      layers: ["ospf"],
      except: {
        "/ospf": "tshark counts the digest behind the packet too",
        "/ospf/auth": "tshark splits it into key, length and sequence number",
      },
    },
    {
      name: "OSPFv2 database description",
      frame: ipv4(
        89,
        fromHex(`02 02 0020 0a000001 00000000 abf2 0000 0000000000000000 05dc 42 07 00000007`),
        ALL_ROUTERS,
      ),
      layers: ["ospf"],
    },
    {
      name: "OSPFv3 hello",
      frame: withSum(
        ipv6(
          89,
          fromHex(`03 01 0024 0a000001 00000000 0000 00 00
            00000005 01 000013 000a 0028 0a000001 0a000002`),
        ),
        12,
      ),
      layers: ["ospf"],
    },
  ],
};
