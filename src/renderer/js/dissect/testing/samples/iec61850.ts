import { ber } from "../ber.ts";
import { type Bytes, be, ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Seconds, then a binary fraction, 800000 being half a second, then a quality byte.
 */
const TIME = fromHex("67000000 800000 0a");

/**
 * Prefixes the PDU with its application id, a length and four zero bytes. The length counts that
 * 8-byte header, so a PDU of 100 bytes gives 108.
 */
function iec61850(type: number, appid: number, pdu: Bytes): Uint8Array {
  return ether(type, join(be(2, appid), be(2, 8 + pdu.length), [0, 0, 0, 0], pdu));
}

const GROUP = "tshark leaves out the element's tag and length";
const WORD = "tshark shows a number";

/**
 * The entry count in 8a is 3, for the three values in ab; the structure a2 counts as one.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "GOOSE",
      frame: iec61850(
        0x88b8,
        1,
        ber(
          0x61,
          ber(0x80, "IED1/LLN0$GO$gcb1"),
          ber(0x81, be(2, 2000)),
          ber(0x82, "IED1/LLN0$ds1"),
          ber(0x83, "gcb1"),
          ber(0x84, TIME),
          ber(0x85, [0xf1]),
          ber(0x86, be(2, 0xf002)),
          ber(0x87, [0]),
          ber(0x88, [1]),
          ber(0x89, [0]),
          ber(0x8a, [3]),
          ber(0xab, ber(0x83, [1]), ber(0x85, [0xfe]), ber(0xa2, ber(0x84, [3, 0]))),
        ),
      ),
      layers: ["goose"],
      except: {
        "/goose/b0": GROUP,
        "/goose/b0/b0.7": WORD,
        "/goose/b0/b0.9": WORD,
        "/goose/b0/b0.11": GROUP,
        "/goose/b0/b0.11/b0.11.0": WORD,
        "/goose/b0/b0.11/b0.11.2": GROUP,
        "/goose/b0/b0.11/b0.11.2/b0.11.2.0": "tshark shows the kind of value",
      },
    },
    {
      name: "Sampled Values",
      frame: iec61850(
        0x88ba,
        0x4000,
        ber(
          0x60,
          ber(0x80, [1]),
          ber(
            0xa2,
            ber(
              0x30,
              ber(0x80, "MU01"),
              ber(0x82, be(2, 0xfff0)),
              ber(0x83, be(4, 1)),
              ber(0x85, [2]),
              ber(0x87, fromHex("ffffff00 00000000 00000100 00000000")),
            ),
          ),
        ),
      ),
      layers: ["sv"],
      except: { "/sv/b0": GROUP, "/sv/b0/b0.1": GROUP },
    },
  ],
};
