import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Meter reading over TCP: the wrapper of IEC 62056-47.
//
//  version 2 | source 2 | destination 2 | length 2 | APDU …

const dlms = fixed(
  "dlms",
  "DLMS/COSEM wrapper",
  [
    ["ver", "Version", 2],
    ["src", "Source wPort", 2],
    ["dst", "Destination wPort", 2],
    ["len", "Length", 2, "u", { len: (at, _f, n) => [at + 2, at + 2 + n] }],
  ],
  { rest: "APDU (A-XDR)" },
);

export const dlmsFamily: Family = {
  tcp: { 4059: dlms },
  short: { dlms: "DLMS" },
};
