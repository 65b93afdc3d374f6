import type { Names } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// LonWorks over IP: ISO/IEC 14908-4 (CTA-852).
//
//  length 2, all of it | version 1 | type 1 | extended header 1 | flags 1 | vendor 2 | session 4 |
//  sequence 4 | time 4 | …

const PACKET_TYPE: Names = new Map([
  [0x01, "Data"],
  [0x63, "Device configuration request"],
]);

const lonip = fixed(
  "cnip",
  "Component Network over IP (LonWorks / EIA-852)",
  [
    ["plen", "Data Packet Length", 2],
    ["ver", "Version", 1],
    ["ptype", "Packet Type", 1, "hex", { map: PACKET_TYPE }],
    ["ehlen", "Extended Header Size", 1],
    ["flags", "Protocol Flags", 1, "hex"],
    ["vendor", "Vendor Code", 2, "hex"],
    ["session", "Session ID", 4, "hex"],
    ["seq", "Sequence Number", 4],
    ["ts", "Time Stamp", 4],
  ],
  { rest: "LonTalk packet" },
);

export const lonipFamily: Family = {
  udp: { 1628: lonip, 1629: lonip },
  short: { cnip: "CN/IP" },
};
