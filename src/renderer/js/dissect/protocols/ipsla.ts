import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Cisco Service-Level Assurance Protocol: RFC 6812.
//
//  version 1 | reserved 1 | length 2 | sequence 4 | …

const ipsla = fixed(
  "ipsla",
  "Cisco IP SLA control",
  [
    ["ver", "Version", 1],
    ["rsv", "Reserved", 1],
    ["len", "Length", 2],
    ["seq", "Sequence", 4],
  ],
  { rest: "Control data" },
);

export const ipslaFamily: Family = {
  udp: { 1967: ipsla },
  short: { ipsla: "IP SLA" },
};
