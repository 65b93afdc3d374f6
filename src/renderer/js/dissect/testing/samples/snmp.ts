/*
 * Builds SNMP messages of versions 1, 2c and 3 from nested BER elements. Exception paths follow
 * that nesting by position from zero, so adding or moving an element also changes the paths that
 * must be listed.
 */
import { ber } from "../ber.ts";
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The first byte holds two numbers, 2b = 40 × 1 + 3, which makes the name 1.3.6.1.2.1.1.3.0.
 */
const SYS_UPTIME = ber(6, fromHex("2b 06 01 02 01 01 03 00"));
/**
 * Writes a single content byte, so it suits 0 to 127; from 128 on the sign bit would make the
 * number negative. The 1500 in the version 3 message is therefore spelled out as 05 dc.
 */
const INT = (value: number) => ber(2, [value]);

const WHOLE = "tshark leaves out the element's tag and length";
const KIND = "tshark shows the kind of PDU, which our name holds";

/**
 * In the get request the PDU is b0.2 and its bindings are the fourth element, b0.2.3. The version
 * 1 trap has five elements before them, hence b0.2.5. In version 3 the PDU lies one level deeper,
 * at b0.3.2, and the security parameters are a sequence wrapped in an octet string, which gives
 * b0.2.0.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Get request of version 2c",
      frame: udp(
        161,
        ber(
          0x30,
          INT(1),
          ber(4, "public"),
          ber(0xa0, INT(7), INT(0), INT(0), ber(0x30, ber(0x30, SYS_UPTIME, ber(5)))),
        ),
      ),
      layers: ["snmp"],
      except: {
        "/snmp/b0/b0.2": KIND,
        "/snmp/b0/b0.2/b0.2.3": WHOLE,
        "/snmp/b0/b0.2/b0.2.3/b0.2.3.0": WHOLE,
        "/snmp/b0/b0.2/b0.2.3/b0.2.3.0/b0.2.3.0.0": WHOLE,
      },
    },
    {
      name: "Trap of version 1",
      frame: udp(
        162,
        ber(
          0x30,
          INT(0),
          ber(4, "public"),
          ber(
            0xa4,
            ber(6, fromHex("2b 06 01 04 01 8f 51")),
            ber(0x40, [10, 0, 0, 1]),
            INT(6),
            INT(3),
            ber(0x43, [1, 2, 3]),
            ber(0x30, ber(0x30, SYS_UPTIME, ber(0x43, [1, 2, 3]))),
          ),
        ),
      ),
      layers: ["snmp"],
      except: {
        "/snmp/b0/b0.2": KIND,
        "/snmp/b0/b0.2/b0.2.5": WHOLE,
        "/snmp/b0/b0.2/b0.2.5/b0.2.5.0": WHOLE,
        "/snmp/b0/b0.2/b0.2.5/b0.2.5.0/b0.2.5.0.0": WHOLE,
        "/snmp/b0/b0.2/b0.2.0": WHOLE,
        "/snmp/b0/b0.2/b0.2.5/b0.2.5.0/b0.2.5.0.1": "tshark shows the number",
      },
    },
    {
      name: "Get request of version 3",
      frame: udp(
        161,
        ber(
          0x30,
          INT(3),
          ber(0x30, INT(9), ber(2, [0x05, 0xdc]), ber(4, [4]), INT(3)),
          ber(
            4,
            ber(
              0x30,
              ber(4, fromHex("8000000001020304")),
              INT(2),
              INT(5),
              ber(4, "user"),
              ber(4),
              ber(4),
            ),
          ),
          ber(
            0x30,
            ber(4, fromHex("8000000001020304")),
            ber(4),
            ber(0xa0, INT(7), INT(0), INT(0), ber(0x30, ber(0x30, SYS_UPTIME, ber(5)))),
          ),
        ),
      ),
      layers: ["snmp"],
      except: {
        "/snmp/b0/b0.2": WHOLE,
        "/snmp/b0/b0.2/b0.2.0": WHOLE,
        "/snmp/b0/b0.3/b0.3.2": KIND,
        "/snmp/b0/b0.3/b0.3.2/b0.3.2.3": WHOLE,
        "/snmp/b0/b0.3/b0.3.2/b0.3.2.3/b0.3.2.3.0": WHOLE,
        "/snmp/b0/b0.3/b0.3.2/b0.3.2.3/b0.3.2.3.0/b0.3.2.3.0.0": WHOLE,
      },
    },
  ],
};
