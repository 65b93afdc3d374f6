import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// CAN in aircraft: ARINC 825.
//
//  Frame       version 1 | frames 1 | identifier 4 | data length 1 | data …
//  Identifier  reserved 3 bits, channel 3, source 7, reserved 1, local 1, private 1, object 14,
//              redundancy channel 2

const a825 = fixed("arinc825", "ARINC 825 (CAN aerospace) over UDP", [
  ["ver", "Version", 1],
  ["count", "CAN frames", 1],
  [
    "canid",
    "CAN identifier (29-bit)",
    4,
    "hex",
    {
      bits: [
        ["lcc", "Logical Communication Channel", 26, 3],
        ["srcfid", "Source FID", 19, 7],
        ["rsd", "Redundancy channel", 0, 2],
        ["lcl", "Local bus only", 17, 1],
        ["pvt", "Private", 16, 1],
        ["doc", "Data object code", 2, 14],
      ],
    },
  ],
  ["dlc", "DLC", 1],
  ["data", "Data", -1, "bytes"],
]);

export const a825Family: Family = {
  udp: { 4318: a825 },
  short: { arinc825: "ARINC 825" },
};
