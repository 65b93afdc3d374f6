/*
 * Registers a fixed-row dissector for EtherType 0x891d; title supplies the layer's heading from
 * the frame, and bytes after the rows are labelled as padding.
 */
import { type Names, nameOf } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Protocol control frames of TTEthernet: SAE AS6802.
//
//  cycle 4 | members 4 | reserved 4 | priority 1 | domain 1 | reserved 4 bits, type 4 |
//  reserved 5 | clock 8 | …

const PCF_TYPE: Names = new Map([
  [2, "Integration Frame"],
  [4, "Coldstart Frame"],
  [8, "Coldstart Ack Frame"],
]);

function title(f: Uint8Array, at: number): string {
  // The type sits in the low half of byte 14: cycle, membership and reserved take 12 bytes,
  // priority and domain one each. A byte of 0x02 gives Integration Frame, an unlisted type its
  // bare number.
  const type = (f[at + 14] ?? 0) & 0x0f;
  return `TTEthernet Protocol Control Frame, ${nameOf(PCF_TYPE, type) ?? type}`;
}

const controlFrame = fixed(
  "tte_pcf",
  title,
  [
    ["icn", "Integration Cycle", 4],
    ["mv", "Membership New", 4, "hex"],
    ["rsv", "Reserved", 4, "hex"],
    ["sd", "Sync Priority / Domain / Type", 4, "hex"],
    ["rsv2", "Reserved", 4, "hex"],
    ["tc", "Transparent Clock", 8, "bytes"],
  ],
  { rest: "Padding" },
);

const ETYPE = 0x891d;

export const ttethernetFamily: Family = {
  etype: { [ETYPE]: controlFrame },
  short: { tte_pcf: "TTE PCF" },
};
