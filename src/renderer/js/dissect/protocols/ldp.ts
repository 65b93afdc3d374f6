/*
 * Describes an LDP packet on UDP port 646 as one fixed list of rows, with no code of its own.
 */
import type { Names } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Label Distribution Protocol: RFC 5036.
//
//  version 2 | length 2 | router 4 | label space 2 | message: type 2, length 2, ID 4, …

const MESSAGE: Names = new Map([
  [0x0100, "Hello Message"],
  [0x0200, "Initialization Message"],
  [0x0201, "Keep Alive Message"],
]);

/**
 * The first four rows are the 10-byte PDU header, the last three the 8-byte head of its first
 * message. Bytes from 18 on are shown as parameters.
 */
const ldp = fixed(
  "ldp",
  "Label Distribution Protocol",
  [
    ["ver", "Version", 2],
    ["pdulen", "PDU Length", 2],
    ["lsrid", "LSR ID", 4, "ip4"],
    ["space", "Label Space ID", 2],
    ["mtype", "Message Type", 2, "hex", { map: MESSAGE }],
    ["mlen", "Message Length", 2],
    ["mid", "Message ID", 4, "hex"],
  ],
  { rest: "Parameters" },
);

export const ldpFamily: Family = {
  udp: { 646: ldp },
  short: { ldp: "LDP" },
};
