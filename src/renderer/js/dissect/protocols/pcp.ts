/*
 * Shows PCP and the older NAT-PMP, which share a port. The version byte and the response bit
 * choose between two readers made by `fixed`: one with the full request header, one with only the
 * two bytes that all these messages have in common. Both use the same `title`.
 */
import { type Names, nameOf } from "../bytes.ts";
import type { Dissector } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { fixed, type SpecRow } from "./rows.ts";

// Port Control Protocol: RFC 6887. Its version 0 is the older NAT-PMP: RFC 6886.
//
//  Message  version 1 | response 1 bit, opcode 7 | …
//  Request  reserved 2 | lifetime 4 | client 16 | …

const NAT_PMP = 0;
const RESPONSE = 0x80;
const OPCODE: Names = ["ANNOUNCE", "MAP", "PEER"];

function title(f: Uint8Array, at: number): string {
  const byte = f[at + 1] ?? 0;
  // The top bit is the direction and the other seven are the opcode: 0x81 is a MAP response.
  const opcode = byte & ~RESPONSE;
  const way = byte & RESPONSE ? "Response" : "Request";
  if (f[at] === NAT_PMP) {
    return `NAT Port Mapping Protocol, ${way}`;
  }
  return `Port Control Protocol, ${nameOf(OPCODE, opcode) ?? opcode} ${way}`;
}

const HEAD: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["op", "R / Opcode", 1, "hex"],
];

/**
 * 24 bytes in all; the bytes after them depend on the opcode and go under the label "Opcode data".
 */
const REQUEST: readonly SpecRow[] = [
  ...HEAD,
  ["rsv", "Reserved", 2],
  ["life", "Requested Lifetime", 4],
  ["client", "Client IP", 16, "bytes"],
];

const request = fixed("pcp", title, REQUEST, { rest: "Opcode data" });
const other = fixed("pcp", title, HEAD);

const pcp: Dissector = (ctx, at, end) => {
  // A response carries other fields in these places and NAT-PMP has no such header, so neither may
  // be read with REQUEST.
  const asks = ctx.f[at] !== NAT_PMP && ((ctx.f[at + 1] ?? 0) & RESPONSE) === 0;
  (asks ? request : other)(ctx, at, end);
};

export const pcpFamily: Family = {
  udp: { 5351: pcp },
  short: { pcp: "PCP" },
};
