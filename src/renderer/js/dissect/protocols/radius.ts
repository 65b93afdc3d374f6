/*
 * Dissects RADIUS packets on UDP ports 1812 and 1813 as one layer: the fixed header by the rows of
 * HEADER, then the attributes as a list of types, lengths and values. The packet's own length,
 * clamped to the region, bounds that list.
 */
import { be16, nameOf } from "../bytes.ts";
import { type Dissector, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";
import { tlvs } from "./tlvs.ts";

// RADIUS: RFC 2865.
//
//  code 1 | identifier 1 | length 2, all of it | authenticator 16 | attributes …

const RAD_C = new Map([
  [1, "Access-Request"],
  [2, "Access-Accept"],
  [3, "Access-Reject"],
  [4, "Accounting-Request"],
  [5, "Accounting-Response"],
  [11, "Access-Challenge"],
]);

/**
 * The length counts from the code on, two bytes before the length field, so a packet without
 * attributes has length 20.
 */
const HEADER: readonly SpecRow[] = [
  ["code", "Code", 1, "u", { map: RAD_C }],
  ["id", "Packet identifier", 1],
  ["len", "Length", 2, "u", { len: (at, _f, length) => [at - 2, at - 2 + length] }],
  ["auth", "Authenticator", 16, "bytes"],
];

const RAD_A = new Map([
  [1, "User-Name"],
  [2, "User-Password"],
  [4, "NAS-IP-Address"],
  [5, "NAS-Port"],
  [6, "Service-Type"],
  [30, "Called-Station-Id"],
  [31, "Calling-Station-Id"],
  [32, "NAS-Identifier"],
  [61, "NAS-Port-Type"],
  [79, "EAP-Message"],
  [80, "Message-Authenticator"],
]);

const radius: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const code = f[at] ?? 0;
  const title = `RADIUS Protocol, ${nameOf(RAD_C, code) ?? code}`;
  const made = push(ctx, layer("radius", title, at, end - at));
  const o = readSpec(f, made, at, end, HEADER);
  const stop = Math.min(at + be16(f, at + 2), end);
  // An attribute's length includes its type and length bytes: 6 leaves a value of 4. A length
  // below 2 makes tlvs stop there.
  tlvs(f, made, o, stop, { t: 1, l: 1, inclusive: true, key: "avp", label: "AVP", names: RAD_A });
};

export const radiusFamily: Family = {
  udp: { 1812: radius, 1813: radius },
  short: { radius: "RADIUS" },
};
