import { be32 } from "../bytes.ts";
import { data, layer, push } from "../nodes.ts";
import { type Family, type IpDissector, sets } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Layer 2 Tunneling Protocol, version 3: RFC 3931.
//
//  Data     session 4 | cookie 4 | Ethernet frame …
//  Control  0 (in 4 bytes) | message …

const SESSION: readonly SpecRow[] = [["sid", "Session ID", 4]];
const COOKIE: readonly SpecRow[] = [["cookie", "Cookie", 4, "bytes"]];
const HEADER_LEN = 8;
const ETHERNET_BRIDGING = 0x6558;

const l2tpv3: IpDissector = (ctx, at, end) => {
  const { f } = ctx;
  const session = be32(f, at);
  const kind = session === 0 ? "control" : `session ${session}`;
  const stop = session === 0 ? end : Math.min(at + HEADER_LEN, end);
  const title = `Layer 2 Tunneling Protocol version 3, ${kind}`;
  const made = push(ctx, layer("l2tp", title, at, stop - at));
  const o = readSpec(f, made, at, end, SESSION);
  if (session !== 0) {
    readSpec(f, made, o, stop, COOKIE);
  } else if (o < end) {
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
