/*
 * Supplies a COTP connection request and three S7 messages on port 102, where our s7 layer answers
 * to tshark's s7comm.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const except = { "/cotp/pdu": "tshark shows the high four bits as a number of their own" };

/**
 * The read has 14 parameter bytes and no data: 4 + 3 + 10 + 14 = 31, or 1f. The answer's header is
 * two bytes longer, and its data length 0020 counts bits, so 32 means four bytes.
 */
export const samples: FamilySamples = {
  protos: { s7: "s7comm" },
  samples: [
    {
      name: "COTP connect request",
      frame: tcp(102, fromHex("03000016 11 e0 0000 0001 00 c0010a c1020100 c2020102")),
      layers: ["tpkt", "cotp"],
      except,
    },
    {
      name: "S7 setup",
      frame: tcp(102, fromHex("03000019 02f080 32 01 0000 0001 0008 0000 f0 00 0001 0001 01e0")),
      layers: ["tpkt", "cotp", "s7"],
      except,
    },
    {
      name: "S7 read",
      frame: tcp(
        102,
        fromHex(`0300001f 02f080 32 01 0000 0002 000e 0000 04 01
                 12 0a 10 02 0004 0001 84 000012`),
      ),
      layers: ["tpkt", "cotp", "s7"],
      except,
    },
    {
      name: "S7 answer",
      frame: tcp(
        49152,
        fromHex("0300001d 02f080 32 03 0000 0002 0002 0008 00 00 04 01 ff 04 0020 01020304"),
        102,
      ),
      layers: ["tpkt", "cotp", "s7"],
      except,
    },
  ],
};
