/*
 * Supplies RTPS messages in both byte orders, with submessages numbered from sub0 in the paths.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * These 20 bytes begin both messages; the submessages follow directly.
 */
const HEAD = "52545053 0203 0101 0102030405060708090a0b0c";

const AROUND = "tshark lists the identifier over the whole submessage";

/**
 * The lowest flag bit gives the byte order: with flags 05, length 2000 is 32, and with flags 00,
 * length 001c is 28. Change the flags and lengths together.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "RTPS data with a time",
      frame: udp(
        7400,
        fromHex(`${HEAD} 09 01 0800 80009265 00000080
          15 05 2000 0000 1000 00000007 00000102 00000000 05000000
          00010000 05000000 61626364`),
      ),
      layers: ["rtps"],
      except: {
        "/rtps/sub0": AROUND,
        "/rtps/sub0/id": AROUND,
        "/rtps/sub1": AROUND,
        "/rtps/sub1/id": AROUND,
      },
    },
    {
      name: "RTPS heartbeat, most significant byte first",
      frame: udp(
        7410,
        fromHex(
          `${HEAD} 07 00 001c 000004c7 000004c2 00000000 00000001 00000000 00000005 00000003`,
        ),
      ),
      layers: ["rtps"],
      except: { "/rtps/sub0": AROUND, "/rtps/sub0/id": AROUND },
    },
  ],
};
