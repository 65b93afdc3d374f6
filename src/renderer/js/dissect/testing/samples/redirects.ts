/*
 * Builds an mDNS query whose layer we call dns and tshark calls mdns.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const QUERY = join(fromHex("0000 0000 0001 0000 0000 0000 03"), "tap", fromHex("05"), "local");
/**
 * The leading 00 ends the name begun in QUERY.
 */
const HOST = fromHex("00 0001 0001");

export const samples: FamilySamples = {
  protos: { dns: "mdns" },
  samples: [
    {
      name: "mDNS query",
      frame: udp(5353, join(QUERY, HOST), 5353),
      layers: ["dns"],
    },
  ],
};
