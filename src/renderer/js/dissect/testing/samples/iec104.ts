/*
 * IEC 104 messages over TCP, one alone and three in one segment, where the layer's name repeats
 * with #2 and #3.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const WORD = "tshark lists all four control bytes for each of their fields";
const APDU = "tshark ends the layer where the ASDU begins";

/**
 * The length after 68 leaves out itself and the start byte: 0e is 4 control bytes and 10 of ASDU.
 * Sequence numbers sit above the lowest bit, so 0200 is send number 1 and 0400 receive number 2.
 * The start and the acknowledgement carry no ASDU.
 */
export const samples: FamilySamples = {
  protos: { iec104: "iec60870_104", iec104_asdu: "iec60870_asdu" },
  samples: [
    {
      name: "IEC 104 interrogation",
      frame: tcp(2404, fromHex("68 0e 0200 0400 64 01 06 00 0100 000000 14")),
      layers: ["iec104", "iec104_asdu"],
      except: { "/iec104": APDU, "/iec104/type": WORD, "/iec104/tx": WORD, "/iec104/rx": WORD },
    },
    {
      name: "IEC 104 start, acknowledgement and measured value",
      frame: tcp(
        2404,
        fromHex("6804 07000000 6804 01000a00 6812 0400 0600 0d 01 c3 02 0a00 010203 0000803f 00"),
      ),
      layers: ["iec104", "iec104#2", "iec104#3", "iec104_asdu"],
      except: {
        "/iec104/type": WORD,
        "/iec104/u": WORD,
        "/iec104#2/type": WORD,
        "/iec104#2/rx": WORD,
        "/iec104#3": APDU,
        "/iec104#3/type": WORD,
        "/iec104#3/tx": WORD,
        "/iec104#3/rx": WORD,
      },
    },
  ],
};
