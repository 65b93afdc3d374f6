import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// GE SRTP: the Service Request Transfer Protocol of GE's controllers, which has no public standard.
//
//  type 1 | reserved 1 | sequence 2 | reserved 4 | text length 2 | …

const srtp = fixed(
  "srtp",
  "GE SRTP",
  [
    ["type", "Packet Type", 1, "hex"],
    ["rsv", "Reserved", 1],
    ["seq", "Sequence Number", 2, "le"],
    ["rsv2", "Reserved", 4, "bytes"],
    ["len", "Text Length", 2, "le"],
  ],
  { rest: "Message" },
);

export const srtpFamily: Family = {
  tcp: { 18245: srtp },
  short: { srtp: "SRTP" },
};
