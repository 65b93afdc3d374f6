/*
 * Splits a TCP segment into BGP messages, one layer each, as long as a full marker and header
 * stand at the current offset. Each message shows its common header and then, for Open, Update and
 * Notification, a body of its own. What is left, such as a segment that begins in the middle of a
 * long update, goes on as data.
 */
import { be16, type Names, nameOf } from "../bytes.ts";
import {
  BYTES,
  type DissectionContext,
  type Dissector,
  data,
  field,
  layer,
  push,
} from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// Border Gateway Protocol: RFC 4271.
//
//  Message       marker 16 | length 2, all of it | type 1 | …
//  Open          version 1 | AS 2 | hold time 2 | identifier 4 | parameters' length 1 | …
//  Update        length 2 | withdrawn routes … | length 2 | attributes … | reachable routes …
//  Notification  code 1 | subcode 1 | …

const BGP_T: Names = [undefined, "OPEN", "UPDATE", "NOTIFICATION", "KEEPALIVE", "ROUTE-REFRESH"];

const HEADER_LEN = 19;
const MARKER_LEN = 16;
/**
 * The length row sits 16 bytes into the message, so its range steps back over the marker: a
 * KEEPALIVE at 0 has its length at 16 and covers 0 to 19.
 */
const HEADER: readonly SpecRow[] = [
  ["marker", "Marker", 16, "bytes"],
  ["len", "Length", 2, "u", { len: (at, _f, length) => [at - 16, at - 16 + length] }],
  ["type", "Type", 1, "u", { map: BGP_T }],
];

const OPEN: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["as", "My AS", 2],
  ["hold", "Hold Time", 2],
  ["id", "BGP Identifier", 4, "ip4"],
  [
    "plen",
    "Optional Parameters Length",
    1,
    "u",
    { len: (at, _f, length) => [at + 1, at + 1 + length] },
  ],
];
const PARAMETERS = new Map([[2, "Capability"]]);

const NOTIFICATION: readonly SpecRow[] = [
  ["code", "Major error Code", 1],
  ["sub", "Minor error Code", 1],
];

const MOST_MESSAGES = 8;

function message(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const type = f[at + 18] ?? 0;
  const title = `Border Gateway Protocol, ${nameOf(BGP_T, type) ?? type} Message`;
  const made = push(ctx, layer("bgp", title, at, end - at));
  const o = readSpec(f, made, at, end, HEADER);
  if (type === 1) {
    const from = readSpec(f, made, o, end, OPEN);
    // The parameters' length is the last byte of the fixed part, just before the list.
    const to = Math.min(from + (f[from - 1] ?? 0), end);
    tlvs(f, made, from, to, { t: 1, l: 1, key: "param", label: "Parameter", names: PARAMETERS });
  } else if (type === 2 && o + 4 <= end) {
    const withdrawn = be16(f, o);
    made.children.push(field("wlen", "Withdrawn Routes Length", withdrawn, o, 2));
    // Two length fields and the withdrawn routes lie before the attributes. With the body at 19
    // and 5 bytes withdrawn, the attributes start at 28 and their length stands at 26.
    const from = o + 4 + withdrawn;
    // A withdrawn length that leads past the message leaves no second length to read.
    if (from > end) {
      return;
    }
    const size = be16(f, from - 2);
    made.children.push(field("palen", "Total Path Attribute Length", size, from - 2, 2));
    if (size > 0) {
      made.children.push(data(f, from, from + size, "Path attributes"));
    }
    if (from + size < end) {
      // The reachable routes have no length field; they are what remains after the attributes.
      const routes = data(f, from + size, end, "Network Layer Reachability Information");
      routes.key = "nlri";
      routes.ed = BYTES;
      made.children.push(routes);
    }
  } else if (type === 3 && o + 2 <= end) {
    readSpec(f, made, o, end, NOTIFICATION);
  }
}

/** Long updates fill several segments: only a marker of ones tells where a message starts. */
const starts = (f: Uint8Array, at: number) =>
  f.subarray(at, at + MARKER_LEN).every((byte) => byte === 0xff);

const bgp: Dissector = (ctx, at, end) => {
  let o = at;
  for (let i = 0; i < MOST_MESSAGES && o + HEADER_LEN <= end && starts(ctx.f, o); i++) {
    // A length that leaves out its own header is shown, and the next message stands behind that.
    const stop = Math.min(o + Math.max(be16(ctx.f, o + 16), HEADER_LEN), end);
    message(ctx, o, stop);
    o = stop;
  }
  asData(ctx, o, end);
};

export const bgpFamily: Family = {
  tcp: { 179: bgp },
  short: { bgp: "BGP" },
};
