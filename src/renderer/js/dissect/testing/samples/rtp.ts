/*
 * Supplies an RTP packet on a port that tshark must be told to decode as RTP.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The low four bits of 82 announce the two source numbers after deadbeef.
 */
export const samples: FamilySamples = {
  decodeAs: ["udp.port==5004,rtp"],
  samples: [
    {
      name: "Speech from two sources",
      frame: udp(
        5004,
        join(fromHex("82 88 1234 00000140 deadbeef 00000001 00000002"), new Uint8Array(20)),
      ),
      layers: ["rtp"],
      except: { "/rtp/hdr": "tshark lists only the bits" },
    },
  ],
};
