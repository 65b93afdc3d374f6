/*
 * An NTP server's answer and a control message, the latter in a format of its own.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Both values are fixed-point with 16 bits of fraction: 00000100 is 1/256 second.
 */
const SHORT = "tshark shows it in parts of a second";

/**
 * The precision ec is -20 as a signed byte, but 236 unsigned.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Server at stratum 1",
      frame: udp(
        49152,
        fromHex(`24 01 06 ec 00000100 00000200 47505353 ed000000 80000000
          ed000001 40000000 ed000002 00000000 ed000002 00010000`),
        123,
      ),
      layers: ["ntp"],
      except: {
        "/ntp/precision": "tshark shows it unsigned",
        "/ntp/rootdelay": SHORT,
        "/ntp/rootdisp": SHORT,
      },
    },
    {
      name: "Control message",
      frame: udp(123, fromHex("16 02 0001 0000 0000 0000 0000")),
      layers: ["ntp"],
    },
  ],
};
