/*
 * Four CAN frames in one datagram, as the count 0004 says. In 8c the high bit marks an FD frame,
 * with a flags byte following, and the rest is its length of 12; the remote frame has a length of
 * 4 but no data.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "cannelloni with classic, FD and remote frames",
      frame: udp(
        20000,
        fromHex(`02 00 07 0004 00000123 02 1122 80001234 08 0102030405060708
                 00000124 8c 01 0102030405060708090a0b0c 40000125 04`),
      ),
      layers: ["cannelloni", "can", "can#2", "can#3", "can#4"],
      unjudged: "tshark doesn't know cannelloni",
    },
  ],
};
