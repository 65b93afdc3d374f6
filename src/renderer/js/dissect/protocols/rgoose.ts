/*
 * Reads an IEC 61850-90-5 session on UDP port 102 into one layer. The dissector steps over a
 * two-byte CLTP prefix when there is one, and `fixed` then builds the title and the rows from the
 * offset that is left. The rows depend on the frame, since the header itself says how long its
 * vector is.
 */
import { hex, type Names, nameOf } from "../bytes.ts";
import type { Dissector } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { fixed, type SpecRow } from "./rows.ts";

// GOOSE and sampled values over IP: IEC TR 61850-90-5.
//
//  perhaps CLTP 2 | session 1 | length 1 | 0x80 | length 1 | length 4 | number 4 | version 2 |
//  key's time 4 | next key 2 | key 4 | length 1 | vector … | length 4 | payload …

const CLTP_LENGTH = 0x01;
const CLTP_UNIT_DATA = 0x40;
/**
 * The rows of HEAD before `ivlen` add up to this, 1 + 1 + 1 + 1 + 4 + 4 + 2 + 4 + 2 + 4 = 24, so
 * the two must change together.
 */
const VECTOR_LENGTH_AT = 24;

const SESSION: Names = new Map([
  [0xa0, "Tunnelled"],
  [0xa1, "GOOSE"],
  [0xa2, "SV"],
  [0xa3, "Management"],
]);

const HEAD: readonly SpecRow[] = [
  ["si", "Session Identifier", 1, "hex", { map: SESSION }],
  ["li", "Length Identifier", 1],
  ["cmn", "Common session header", 1, "hex"],
  ["hlen", "Header length", 1],
  ["spdulen", "SPDU length", 4],
  ["spdunum", "SPDU number", 4],
  ["ver", "Version", 2],
  ["ts", "Time of current key", 4],
  ["next", "Time to next key", 2],
  ["kid", "Key ID", 4, "hex"],
  ["ivlen", "Initialization vector length", 1],
];

const PAYLOAD_LENGTH: SpecRow = ["plen", "Payload length", 4];

function title(f: Uint8Array, at: number): string {
  const type = f[at] ?? 0;
  return `IEC 61850-90-5 session, ${nameOf(SESSION, type) ?? hex(type, 2)}`;
}

/**
 * A vector length of 0 gives a row of size 0, which `readSpec` passes without a field, so the
 * payload length follows at once.
 */
const session = fixed(
  "rgoose",
  title,
  (f, at) => [
    ...HEAD,
    ["iv", "Initialization vector", f[at + VECTOR_LENGTH_AT] ?? 0, "bytes"],
    PAYLOAD_LENGTH,
  ],
  { rest: "Payload (APDU) and signature" },
);

const rgoose: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const carried = f[at] === CLTP_LENGTH && f[at + 1] === CLTP_UNIT_DATA;
  // The minimum keeps the layer's start within the region when that ends inside the prefix.
  session(ctx, carried ? Math.min(at + 2, end) : at, end);
};

export const rgooseFamily: Family = {
  udp: { 102: rgoose },
  short: { rgoose: "R-GOOSE/R-SV" },
};
