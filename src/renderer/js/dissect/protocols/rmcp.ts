/*
 * Reads remote management messages on UDP port 623 into one layer. `rows` looks at the class and,
 * for IPMI, at the format byte after the four-byte header, and picks the layout that `fixed` then
 * reads. Messages of other classes show the header, and what follows it as data.
 */
import type { Names } from "../bytes.ts";
import type { Family } from "../sets.ts";
import { fixed, type SpecRow } from "./rows.ts";

// Remote management: the ASF specification (DSP0136), with sessions of IPMI 2.0.
//
//  Message   version 1 | reserved 1 | sequence 1 | class 1 | …
//  IPMI 1.5  authentication 1 | sequence 4 | session 4 | if authenticated: code 16 | length 1 | …
//  IPMI 2.0  format 1 | payload type 1 | session 4 | sequence 4 | length 2 | …

const IPMI = 7;
const PLAIN = 0;
const FORMAT_2 = 6;

const CLASS: Names = new Map([
  [6, "ASF"],
  [IPMI, "IPMI"],
]);

const HEAD: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["rsv", "Reserved", 1],
  ["seq", "Sequence", 1],
  ["class", "Class", 1, "hex", { map: CLASS }],
];

const FORMAT: SpecRow = ["auth", "Authentication Type / Format", 1, "hex"];

const SESSION: readonly SpecRow[] = [
  ["session", "Session Sequence / ID", 4, "lehex"],
  ["sid", "Session ID", 4, "lehex"],
];

/**
 * A size of -1 takes the rest of the region, so the message length before it is shown but does not
 * limit this field. It must stay the last row.
 */
const MESSAGE: SpecRow = ["msg", "IPMI message", -1, "bytes"];
const LENGTH: SpecRow = ["mlen", "Message Length", 1];

const OPEN: readonly SpecRow[] = [...HEAD, FORMAT, ...SESSION, LENGTH, MESSAGE];

const AUTHENTICATED: readonly SpecRow[] = [
  ...HEAD,
  FORMAT,
  ...SESSION,
  ["code", "Authentication Code", 16, "bytes"],
  LENGTH,
  MESSAGE,
];

/**
 * The session's ID comes before its sequence here, the other way round than in SESSION, so these
 * rows are written out.
 */
const VERSION_2: readonly SpecRow[] = [
  ...HEAD,
  FORMAT,
  ["ptype", "Payload Type", 1, "hex"],
  ["sid", "Session ID", 4, "lehex"],
  ["session", "Session Sequence", 4, "lehex"],
  ["mlen", "Message Length", 2, "le"],
  MESSAGE,
];

function rows(f: Uint8Array, at: number): readonly SpecRow[] {
  if (f[at + 3] !== IPMI) {
    return HEAD;
  }
  // Only the low four bits choose the layout: 0 has no authentication code, 6 is the IPMI 2.0
  // form, and any other value gets the rows with the 16-byte code. A missing byte counts as 0,
  // which does no harm, as `readSpec` stops at the region's end.
  const format = (f[at + 4] ?? 0) & 0x0f;
  return format === PLAIN ? OPEN : format === FORMAT_2 ? VERSION_2 : AUTHENTICATED;
}

const rmcp = fixed("rmcp", "Remote Management Control Protocol", rows);

export const rmcpFamily: Family = {
  udp: { 623: rmcp },
  short: { rmcp: "RMCP" },
};
