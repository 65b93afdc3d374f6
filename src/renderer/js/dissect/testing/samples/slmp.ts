/*
 * Supplies SLMP reads in binary and one in text, which is expected to stay plain data.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const unjudged = "tshark doesn't know SLMP";

/**
 * Numbers have their low byte first: 0c00 counts the 12 bytes after it. The 5400 form adds four
 * bytes for the serial number before the same request.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "SLMP batch read",
      frame: udp(5007, fromHex("5000 00 ff ff03 00 0c00 1000 0104 0000 640000 a8 0a00")),
      layers: ["slmp"],
      unjudged,
    },
    {
      name: "SLMP batch read with a serial number",
      frame: udp(5007, fromHex("5400 0100 0000 00 ff ff03 00 0c00 1000 0104 0000 640000 a8 0a00")),
      layers: ["slmp"],
      unjudged,
    },
    {
      name: "SLMP in text",
      frame: udp(5007, join("500000FF03FF00001800100401")),
      layers: ["data"],
      unjudged,
    },
  ],
};
