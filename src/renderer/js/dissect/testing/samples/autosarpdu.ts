/*
 * Two PDUs in one datagram, each with a four-byte identifier and a four-byte length before its
 * data. They take 16 and 12 bytes, so no layer of tshark's spans all 28 as ours does.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  protos: { autosar_pdu: "pdu_transport" },
  decodeAs: ["udp.port==60000,pdu_transport"],
  samples: [
    {
      name: "Two AUTOSAR PDUs",
      frame: udp(60000, fromHex("00000010 00000008 0102030405060708 00000020 00000004 0a0b0c0d")),
      layers: ["autosar_pdu"],
      except: {
        "/autosar_pdu": "tshark has a layer for each PDU",
        "/autosar_pdu/pdu1": "tshark has a layer for each PDU",
      },
    },
  ],
};
