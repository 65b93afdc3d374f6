import type { Dissector } from "../nodes.ts";
import { asData, type Family, sets } from "../sets.ts";

// Ports whose protocol another dissector already reads.

const dns: Dissector = (ctx, at, end) => sets.protocols.dns(ctx, at, end);
const adp: Dissector = (ctx, at, end) => sets.protocols.adp(ctx, at, end);
const modbus: Dissector = (ctx, at, end) => (sets.protocols.tcp[502] ?? asData)(ctx, at, end);

export const redirects: Family = {
  // mDNS and LLMNR, Modbus over UDP, AVDECC discovery over UDP.
  udp: { 5353: dns, 5355: dns, 502: modbus, 17185: adp },
  short: {},
};
