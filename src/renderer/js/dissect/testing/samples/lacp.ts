/*
 * Two slow-protocol frames of ethertype 0x8809 test our dissection against tshark's: a link
 * aggregation PDU with a layer of its own, and an OAM PDU that stays plain data. The `except`
 * entries give the reason for each accepted difference.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const SLOW = "0180c2000002";

const SUBTYPE = "tshark has a layer for the subtype";

/**
 * In the LACP frame, blocks of 0x14 = 20, 20 and 0x10 = 16 bytes plus subtype, version and
 * terminator make 60 bytes; the 50 zeros fill it to 110.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "LACP",
      frame: ether(
        0x8809,
        join(
          fromHex(`01 01
            01 14 8000 001b213a4f5e 0011 8000 0003 3d 000000
            02 14 8000 001b213a4f5f 0012 8000 0004 3f 000000
            03 10 0005 000000000000000000000000 00 00`),
          new Uint8Array(50),
        ),
        SLOW,
      ),
      layers: ["lacp"],
      except: {
        slow: SUBTYPE,
        "/lacp": SUBTYPE,
        "/lacp/actor": "tshark lists the fields without a group",
        "/lacp/partner": "tshark lists the fields without a group",
      },
    },
    {
      name: "OAM information",
      frame: ether(
        0x8809,
        join(fromHex("03 0050 00 01 10 01 00 00 0d 05ee 001b21 00000000"), new Uint8Array(26)),
        SLOW,
      ),
      layers: ["data"],
      except: { slow: SUBTYPE, oampdu: "shown by its size alone" },
    },
  ],
};
