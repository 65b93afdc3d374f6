import { nameOf } from "./bytes.ts";
import { gre } from "./gre.ts";
import { icmp, icmp6 } from "./icmp.ts";
import { ipv4 } from "./ipv4.ts";
import { AUTHENTICATION, ipv6 } from "./ipv6.ts";
import { IPPROTO, pushNamed } from "./names.ts";
import { type CoreEntries, type IpDissector, nests, sets } from "./sets.ts";
import { tcp } from "./tcp.ts";
import { udp } from "./udp.ts";

/** The core's own dissectors of IP protocols. */
const TRANSPORTS = new Map<number, IpDissector>([
  [6, tcp],
  [17, udp],
  [1, (ctx, at, end, _pseudo, whole) => icmp(ctx, at, end, whole)],
  [58, icmp6],
  [47, gre],
  [4, ipv4],
  [41, ipv6],
]);

/** Hands [at, end) to the dissector of an IP protocol. */
export const transport: CoreEntries["transport"] = (
  ctx,
  proto,
  at,
  end,
  addresses,
  segLen,
  fragmented = false,
) => {
  if (!nests(ctx, at, end)) {
    return;
  }
  const whole = !fragmented && segLen >= 0 && at + segLen <= end;
  if (proto === AUTHENTICATION) {
    sets.protocols.ah(ctx, at, end, (next, from, to) =>
      transport(ctx, next, from, to, addresses, to - from, !whole),
    );
    return;
  }
  const dissector = TRANSPORTS.get(proto) ?? sets.protocols.ipproto[proto];
  if (dissector) {
    const { v6, src, dst, addrLen } = addresses;
    dissector(ctx, at, end, { v6, src, dst, addrLen, proto, l4: at, l4Len: segLen }, whole);
  } else {
    pushNamed(ctx, nameOf(IPPROTO, proto), at, end);
  }
};
