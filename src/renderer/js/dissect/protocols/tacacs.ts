/*
 * Describes the 12 header bytes of TACACS+ as a table of fixed fields for TCP port 49, with the
 * rest as one body. The title is worked out from the frame, so that it names the type.
 */
import { type Names, nameOf } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// TACACS+: RFC 8907.

const TAC_T: Names = [undefined, "Authentication", "Authorization", "Accounting"];

/**
 * The type is the second byte, behind the version. Types count from 1; one without a name appears
 * as its number, and a missing byte counts as 0.
 */
function title(f: Uint8Array, at: number): string {
  const type = f[at + 1] ?? 0;
  return `TACACS+, ${nameOf(TAC_T, type) ?? type}`;
}

const tacacs = fixed(
  "tacplus",
  title,
  [
    ["ver", "Major/Minor version", 1, "hex"],
    ["type", "Type", 1, "u", { map: TAC_T }],
    ["seq", "Sequence number", 1],
    [
      "flags",
      "Flags",
      1,
      "hex",
      {
        bits: [
          ["unenc", "Unencrypted", 0, 1],
          ["single", "Single Connection", 2, 1],
        ],
      },
    ],
    ["session", "Session ID", 4, "hex"],
    ["len", "Packet length", 4],
  ],
  { rest: "Encrypted body" },
);

export const tacacsFamily: Family = {
  tcp: { 49: tacacs },
  short: { tacplus: "TACACS+" },
};
