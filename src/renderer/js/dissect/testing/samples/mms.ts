/*
 * Two MMS requests, each wrapped in TPKT, COTP, session and presentation headers, test that we
 * find the MMS PDU at the bottom. The first opens the connection and also carries ACSE; the second
 * is sent on a connection that tshark hasn't seen.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The byte f0 is our value, where tshark gives f.
 */
const NIBBLE = "tshark shows the upper half of the byte";
/**
 * Explains the data layer between ses and mms, which stands for tshark's pres and acse.
 */
const OPEN = "we show it as data";

/**
 * The status request names its presentation context by the number 3 alone. Only the initiate
 * request ties 3 to an abstract syntax.
 */
const CONNECTION = "tshark must have seen the connection to know what it carries";

/**
 * Port 20001 tells tshark nothing, so `decodeAs` makes it start with TPKT.
 */
export const samples: FamilySamples = {
  decodeAs: ["tcp.port==20001,tpkt"],
  samples: [
    {
      name: "MMS initiate request",
      frame: tcp(
        20001,
        fromHex(`030000bb 02f080
          0db2 0506 130100 160102 14020002 33020001 34020001 c19c
          318199 a003800101 a28191 810400000001 820400000001
          a423 300f 020101 060452010001 3004 06025101
               3010 020103 060528ca220201 3004 06025101
          615e 305c 020101 a057
          6055 a107 060528ca220203 a207 06052901876701 a303 02010c a606 060429018767 a703 02010c
          be2f 282d 020103 a028
          a826 800300fde8 810105 820105 83010a a416 800101 810305f100 820c03ee1c00000408000079ef18`),
      ),
      layers: ["tpkt", "cotp", "ses", "data", "mms"],
      except: {
        "/cotp/pdu": NIBBLE,
        "/mms/pdu": "tshark lists the PDU's content",
        pres: OPEN,
        acse: OPEN,
      },
    },
    {
      name: "MMS status request",
      frame: tcp(
        20001,
        fromHex("0300001e 02f080 01000100 6111 300f 020103 a00a a008 020101 a003 800100"),
      ),
      layers: ["tpkt", "cotp", "ses", "data", "mms"],
      except: {
        "/cotp/pdu": NIBBLE,
        "/ses": "tshark has a layer for each of the two headers",
        "/mms": CONNECTION,
        "/mms/pdu": CONNECTION,
        pres: OPEN,
      },
    },
  ],
};
