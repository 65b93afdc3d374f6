import { type Names, nameOf } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./readers.ts";

//  version 1 | response 1 bit, opcode 7 | reserved 2 | lifetime 4 | client 16 | …

const RESPONSE = 0x80;
const OPCODE: Names = ["ANNOUNCE", "MAP", "PEER"];

function title(f: Uint8Array, at: number): string {
  const byte = f[at + 1] ?? 0;
  const opcode = byte & ~RESPONSE;
  const way = byte & RESPONSE ? "Response" : "Request";
  return `Port Control Protocol, ${nameOf(OPCODE, opcode) ?? opcode} ${way}`;
}

const pcp = fixed(
  "pcp",
  title,
  [
    ["ver", "Version", 1],
    ["op", "R / Opcode", 1, "hex"],
    ["rsv", "Reserved", 2],
    ["life", "Requested Lifetime", 4],
    ["client", "Client IP", 16, "bytes"],
  ],
  { rest: "Opcode data" },
);

export const pcpFamily: Family = {
  udp: { 5351: pcp },
  short: { pcp: "PCP" },
};
