/*
 * An HSR frame and a PRP one, both made from the same UDP frame.
 */
import { ether, fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const INNER = udp(9000, fromHex("0102030405"));

/**
 * The HSR tag carries the type 0800 itself, so INNER loses its 14-byte Ethernet header. Sizes
 * count the 6 bytes of tag or trailer: 027 = 33 + 6, and 034 = 33 + 13 of padding + 6.
 */
export const samples: FamilySamples = {
  prefs: ["prp.enable:TRUE"],
  samples: [
    {
      name: "HSR tag",
      frame: ether(0x892f, join(fromHex("1027 0007 0800"), INNER.subarray(14))),
      layers: ["hsr", "data"],
      except: { "/hsr": "tshark leaves out the type that follows" },
    },
    {
      name: "PRP trailer",
      frame: join(INNER, new Uint8Array(13), fromHex("0007 a034 88fb")),
      layers: ["data", "data#2", "prp"],
    },
  ],
};
