/*
 * Describes the first six bytes of a Sercos III telegram as a table, from which fixed makes the
 * dissector registered for its EtherType. The title is worked out from the first byte apart from
 * the table, and what follows the CRC is shown as the data field.
 */
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Sercos III: IEC 61158, type 19.
//
//  channel 1 bit, type 1, cycle count valid 1, reserved 1, number 4 |
//  switching 1 bit, cycle count 3, phase 4 | CRC 4, least significant byte first | …

const ACKNOWLEDGE = 0x40;

const channelText = (secondary: number) => (secondary ? "S (secondary)" : "P (primary)");
const typeText = (at: number) => (at ? "AT (1)" : "MDT (0)");

/**
 * Bit 6 chooses the kind and the low four bits the number: 0x41 gives AT1 and 0x01 gives MDT1.
 */
function title(f: Uint8Array, at: number): string {
  const byte = f[at] ?? 0;
  return `SERCOS III V1.1, ${byte & ACKNOWLEDGE ? "AT" : "MDT"}${byte & 0x0f} telegram`;
}

const sercos = fixed(
  "sercosiii",
  title,
  [
    [
      "type",
      "Telegram Type",
      1,
      "hex",
      {
        bits: [
          ["at", "Telegram type", 6, 1, typeText],
          ["ch", "Channel", 7, 1, channelText],
          ["cyc", "Cycle Count Valid", 5, 1],
          ["num", "Telegram Number", 0, 4],
        ],
      },
    ],
    [
      "phase",
      "Phase",
      1,
      "hex",
      {
        bits: [
          ["cps", "Communication Phase Switching", 7, 1],
          ["cp", "Communication Phase", 0, 4],
        ],
      },
    ],
    ["crc", "CRC32 (header)", 4, "lehex"],
  ],
  { rest: "Data field" },
);

const ETYPE = 0x88cd;

export const sercosFamily: Family = {
  etype: { [ETYPE]: sercos },
  short: { sercosiii: "SERCOS III" },
};
