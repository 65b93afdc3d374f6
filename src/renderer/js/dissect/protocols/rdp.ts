/*
 * Dissects the opening request of a Remote Desktop connection on TCP port 3389. The transport
 * layers come from osiTransport; for a connect request the references and class are added to the
 * COTP layer, and a further layer holds the cookie and the negotiation. A region that does not
 * start with the TPKT version, or the payload of another COTP message, is shown as data.
 */
import { be16, hex, type Names } from "../bytes.ts";
import { type DissectionContext, type Dissector, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { tfield } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { CONNECT_REQUEST, cotpType, osiTransport, TPKT_HEADER, TPKT_VERSION } from "./tpkt.ts";

// Remote Desktop Protocol: [MS-RDPBCGR], 2.2.1.1.
//
//  TPKT 4 | COTP connect request 7 | cookie …, CR and LF | type 1 | flags 1 | length 2 |
//  protocols 4
//
// The last two stand least significant byte first.

const REQUEST_AT = 11;
const NEGOTIATION = 1;
const NEGOTIATION_SIZE = 8;
const LETTER_C = 0x43;
const CR = 13;
const LF = 10;

const TYPE: Names = new Map([[NEGOTIATION, "RDP Negotiation Request"]]);

const PROTOCOLS: Names = new Map([
  [0, "Standard RDP"],
  [1, "TLS"],
  [3, "TLS + CredSSP"],
  [11, "TLS + CredSSP + Early User Auth"],
]);

const NEGOTIATE: readonly SpecRow[] = [
  ["type", "Type", 1, "u", { map: TYPE }],
  ["flags", "Flags", 1, "hex"],
  ["len", "Length", 2, "le"],
  ["proto", "requestedProtocols", 4, "lehex", { map: PROTOCOLS }],
];

/** Where a cookie's line end starts; one that is cut short is taken to lack half of its end. */
function lineEnd(f: Uint8Array, at: number, end: number): number {
  let o = at;
  // Without CR and LF the answer is end - 1, so a cookie cut between the two does not show its CR.
  while (o + 1 < end && (f[o] !== CR || f[o + 1] !== LF)) {
    o++;
  }
  return o;
}

function request(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const made = push(ctx, layer("rdp", "Remote Desktop Protocol", at, end - at));
  let o = at;
  // The cookie is optional. A request without one starts with the negotiation type, 1, which
  // cannot be mistaken for the letter C.
  if (f[at] === LETTER_C) {
    const stop = lineEnd(f, at, end);
    made.children.push(tfield("cookie", "Routing Token / Cookie", f, at, stop));
    // Skips CR and LF. For a cookie that is cut short this is end + 1, and the size check below
    // fails as it should.
    o = stop + 2;
  }
  if (end - o >= NEGOTIATION_SIZE && f[o] === NEGOTIATION) {
    readSpec(f, made, o, end, NEGOTIATE);
  }
}

const rdp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (f[at] !== TPKT_VERSION) {
    asData(ctx, at, end);
    return;
  }
  const name = "ISO 8073/X.224 COTP Connection-Oriented Transport Protocol";
  const cotp = osiTransport(ctx, at, end, name);
  const from = at + TPKT_HEADER;
  if (!cotp || cotpType(f, from) !== CONNECT_REQUEST) {
    // The first COTP byte gives the length of the header without counting itself: with a value of
    // 2 the payload starts at from + 3.
    asData(ctx, from + 1 + (f[from] ?? 0), end);
    return;
  }
  cotp.children.push(
    field("dst", "Destination reference", hex(be16(f, from + 2), 4), from + 2, 2),
    field("src", "Source reference", hex(be16(f, from + 4), 4), from + 4, 2),
    field("cls", "Class", f[from + 6] ?? 0, from + 6, 1),
  );
  if (at + REQUEST_AT < end) {
    request(ctx, at + REQUEST_AT, end);
  }
};

export const rdpFamily: Family = {
  tcp: { 3389: rdp },
  short: { rdp: "RDP" },
};
