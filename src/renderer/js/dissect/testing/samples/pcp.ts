/*
 * Port mapping messages of PCP and its predecessor NAT-PMP, which share port 5351 and are told
 * apart by the first byte, 2 or 0. We call both pcp, while tshark has two protocols.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * In a response the top bit of the opcode is set, so MAP, 1, becomes 81. The port asked for is
 * 0050 = 80 and the one given 1f90 = 8080.
 */
export const samples: FamilySamples = {
  protos: { pcp: "portcontrol" },
  samples: [
    {
      name: "PCP MAP request",
      frame: udp(
        5351,
        fromHex(`02 01 0000 00000e10 00000000000000000000ffff0a000001
          0102030405060708090a0b0c 06 000000 0050 0000 00000000000000000000ffff00000000`),
      ),
      layers: ["pcp"],
    },
    {
      name: "NAT-PMP mapping request",
      frame: udp(5351, fromHex("00 02 0000 0050 1f90 00000e10")),
      layers: ["pcp"],
      except: { "/pcp": "tshark has a protocol for it", "nat-pmp": "called pcp" },
    },
    {
      name: "PCP MAP response",
      frame: udp(
        49152,
        fromHex(`02 81 00 00 00000e10 00000007 000000000000000000000000
          0102030405060708090a0b0c 06 000000 0050 1f90 00000000000000000000ffffc0000201`),
        5351,
      ),
      layers: ["pcp"],
      except: { "/pcp/op": "tshark lists its two parts" },
    },
  ],
};
