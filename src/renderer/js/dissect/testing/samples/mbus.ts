/*
 * One M-Bus frame over TCP, not compared with tshark.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Both length bytes count the 5 bytes from 53 to 01, whose sum is the checksum ae.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "M-Bus selection of baud rate",
      frame: tcp(10001, fromHex("68 05 05 68 53 01 51 0801 ae 16")),
      layers: ["mbus"],
      unjudged: "tshark knows M-Bus only over radio",
    },
  ],
};
