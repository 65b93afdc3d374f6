/*
 * Four KNXnet/IP messages to UDP port 3671: a search, a connect request and two tunnelled bus
 * frames, which add a cemi layer.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const ADDRESS = "tshark shows the address as a number beside its text";

/**
 * The total length counts the 6-byte header: 001b is 6 + 4 + 17. The byte after the cemi message
 * code is the size of the additional information, 00 or 06, and so decides where the rest begins.
 * 1105 is device 1.1.5, and 0a03 is group 1/2/3.
 */
export const samples: FamilySamples = {
  protos: { knxip: "kip" },
  samples: [
    {
      name: "KNX search request",
      frame: udp(3671, fromHex("06 10 0201 000e 08 01 0a000001 0e57")),
      layers: ["knxip"],
    },
    {
      name: "KNX connect request",
      frame: udp(
        3671,
        fromHex("06 10 0205 001a 08 01 0a000001 0e57 08 01 0a000001 0e57 04 04 02 00"),
      ),
      layers: ["knxip"],
    },
    {
      name: "KNX tunnelled group write",
      frame: udp(3671, fromHex("06 10 0420 0015 04 01 05 00 11 00 bc e0 1105 0a03 01 0081")),
      layers: ["knxip", "cemi"],
      except: { "/cemi/src": ADDRESS, "/cemi/dst": ADDRESS },
    },
    {
      name: "KNX tunnelled frame with additional information",
      frame: udp(
        3671,
        fromHex("06 10 0420 001b 04 01 06 00 29 06 04 04 00000010 bc e0 1105 0a03 01 0081"),
      ),
      layers: ["knxip", "cemi"],
      except: { "/cemi/src": ADDRESS, "/cemi/dst": ADDRESS },
    },
  ],
};
