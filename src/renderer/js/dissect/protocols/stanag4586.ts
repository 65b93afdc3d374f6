/*
 * Describes the 16 header bytes of the STANAG 4586 wrapper as a table of fixed fields for UDP port
 * 4586, and shows what follows as message data.
 */
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// The message wrapper of STANAG 4586.
//
//  reserved 2 | length 2 | source 4 | destination 4 | type 2 | properties 2 | …

const stanag = fixed(
  "stanag4586",
  "STANAG 4586 message wrapper",
  [
    ["rsv", "Reserved", 2],
    ["len", "Message Length", 2],
    ["src", "Source ID", 4, "hex"],
    ["dst", "Destination ID", 4, "hex"],
    ["mtype", "Message Type", 2],
    ["props", "Message Properties", 2, "hex"],
  ],
  { rest: "Message data" },
);

export const stanagFamily: Family = {
  udp: { 4586: stanag },
  short: { stanag4586: "STANAG 4586" },
};
