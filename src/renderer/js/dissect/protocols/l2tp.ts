import { be16, be32, nameOf } from "../bytes.ts";
import { FIRST_TYPE, typeNames } from "../names.ts";
import { data, layer, push } from "../nodes.ts";
import { type Family, type IpDissector, sets } from "../sets.ts";
import { SAP } from "./llc.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Layer 2 Tunneling Protocol, version 3: RFC 3931.
//
//  Data     session 4 | cookie 0, 4 or 8 | Ethernet frame …
//  Control  0 (in 4 bytes) | message …

const SESSION: readonly SpecRow[] = [["sid", "Session ID", 4]];
const SESSION_LEN = 4;
const ETHERNET_BRIDGING = 0x6558;

/**
 * A frame's tag or its ARP holds a second type four bytes behind the first, but an address rarely one
 * before it: so the shortest cookie that leads to a type is it.
 */
const COOKIES = [0, 4, 8] as const;
const USUAL_COOKIE = 4;
const ETHERNET_TYPE_AT = 12;

const leadsToType = (f: Uint8Array, at: number) => {
  const type = be16(f, at);
  return type >= FIRST_TYPE && nameOf(typeNames(type), type) !== undefined;
};
const leadsToLlc = (f: Uint8Array, at: number, end: number) => {
  const length = be16(f, at);
  return length > 0 && length < FIRST_TYPE && at + 2 + length <= end && SAP.has(f[at + 2] ?? 0);
};

/** The two ends agree on the cookie's size beforehand: only the frame behind it tells. */
function cookieLen(f: Uint8Array, at: number, end: number): number {
  const typeAt = (size: number) => at + size + ETHERNET_TYPE_AT;
  const fits = COOKIES.filter((size) => typeAt(size) + 2 <= end);
  return (
    fits.find((size) => leadsToType(f, typeAt(size))) ??
    fits.find((size) => leadsToLlc(f, typeAt(size), end)) ??
    USUAL_COOKIE
  );
}

const l2tpv3: IpDissector = (ctx, at, end) => {
  const { f } = ctx;
  const session = be32(f, at);
  const kind = session === 0 ? "control" : `session ${session}`;
  const cookie = session === 0 ? 0 : cookieLen(f, at + SESSION_LEN, end);
  const stop = session === 0 ? end : Math.min(at + SESSION_LEN + cookie, end);
  const title = `Layer 2 Tunneling Protocol version 3, ${kind}`;
  const made = push(ctx, layer("l2tp", title, at, stop - at));
  const o = readSpec(f, made, at, end, SESSION);
  if (cookie > 0) {
    readSpec(f, made, o, stop, [["cookie", "Cookie", cookie, "bytes"]]);
  } else if (session === 0 && o < end) {
    made.children.push(data(f, o, end, "Control message"));
  }
  if (stop < end) {
    sets.core.payloadOfEtype(ctx, ETHERNET_BRIDGING, stop, end);
  }
};

export const l2tpFamily: Family = {
  ipproto: { 115: l2tpv3 },
  short: { l2tp: "L2TPv3" },
};
