import type { TemplateGroups } from "../prim.ts";
import { IPSEC } from "./vpn/ipsec.ts";
import { OVERLAYS } from "./vpn/overlays.ts";
import { PPP } from "./vpn/ppp.ts";

export const VPN_AND_TUNNELS: TemplateGroups = {
  "VPN & tunnels › IPsec": IPSEC,
  "VPN & tunnels › PPP & L2TP": PPP,
  "VPN & tunnels › Overlays & labels": OVERLAYS,
};
