/*
 * Supplies RIPv2 and RIPng messages, including two entries that hold something other than a route.
 * The exceptions name the fields that tshark leaves out or shows differently.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const RESERVED = "tshark leaves it out";

/**
 * After a 4-byte header, entries are 20 bytes long. Family ffff marks the password entry, whose
 * text is filled with zeros to 16 bytes. The request has family 0 and metric 16, which asks for
 * the whole table.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "RIPv2 response",
      frame: udp(
        520,
        fromHex(`02 02 0000
          0002 0000 0a010000 ffff0000 00000000 00000002
          0002 0007 0a020000 ffff0000 0a000002 00000003`),
      ),
      layers: ["rip"],
      except: { "/rip/rsv": RESERVED },
    },
    {
      name: "RIPv2 response with a password",
      frame: udp(
        520,
        fromHex(`02 02 0000
          ffff 0002 73656372657400000000000000000000
          0002 0000 0a010000 ffff0000 00000000 00000002`),
      ),
      layers: ["rip"],
      except: {
        "/rip/rsv": RESERVED,
        "/rip/r0/af": "tshark shows the entry as authentication",
      },
    },
    {
      name: "RIPv2 request for everything",
      frame: udp(520, fromHex("01 02 0000 0000 0000 00000000 00000000 00000000 00000010")),
      layers: ["rip"],
      except: { "/rip/rsv": RESERVED, "/rip/r0/ip": "tshark leaves out an entry's empty address" },
    },
    {
      name: "RIPng response",
      frame: udp(521, fromHex("02 01 0000 20010db8 00000000 00000000 00000000 0000 20 01"), 521),
      layers: ["ripng"],
    },
  ],
};
