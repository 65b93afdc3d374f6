import type { Family, MoreEntries } from "../sets.ts";
import { bfdFamily } from "./bfd.ts";
import { bgpFamily } from "./bgp.ts";
import { dhcpv6Family } from "./dhcpv6.ts";
import { dtlsFamily } from "./dtls.ts";
import { eapolFamily } from "./eapol.ts";
import { eigrpFamily } from "./eigrp.ts";
import { glbpFamily } from "./glbp.ts";
import { homeplugFamily } from "./homeplug.ts";
import { hsrpFamily } from "./hsrp.ts";
import { igmpFamily } from "./igmp.ts";
import { ah, ipsecFamily } from "./ipsec.ts";
import { isakmpFamily } from "./isakmp.ts";
import { l2tpFamily } from "./l2tp.ts";
import { lacpFamily } from "./lacp.ts";
import { llc, llcFamily } from "./llc.ts";
import { loopFamily } from "./loop.ts";
import { macsecFamily } from "./macsec.ts";
import { nbnsFamily } from "./nbns.ts";
import { ospfFamily } from "./ospf.ts";
import { pimFamily } from "./pim.ts";
import { pppoeFamily } from "./pppoe.ts";
import { quicFamily } from "./quic.ts";
import { radiusFamily } from "./radius.ts";
import { redirects } from "./redirects.ts";
import { ripFamily } from "./rip.ts";
import { stunFamily } from "./stun.ts";
import { tacacsFamily } from "./tacacs.ts";
import { telnetFamily } from "./telnet.ts";
import { vrrpFamily } from "./vrrp.ts";
import { wolFamily } from "./wol.ts";

/** The families of the second protocol set. */
export const families: readonly Family[] = [
  loopFamily,
  bfdFamily,
  bgpFamily,
  dhcpv6Family,
  dtlsFamily,
  eapolFamily,
  eigrpFamily,
  glbpFamily,
  homeplugFamily,
  hsrpFamily,
  igmpFamily,
  ipsecFamily,
  isakmpFamily,
  l2tpFamily,
  lacpFamily,
  llcFamily,
  macsecFamily,
  nbnsFamily,
  ospfFamily,
  pimFamily,
  pppoeFamily,
  quicFamily,
  radiusFamily,
  redirects,
  ripFamily,
  stunFamily,
  tacacsFamily,
  telnetFamily,
  vrrpFamily,
  wolFamily,
];

/** Its dissectors that others call by name. */
export const entries: Partial<MoreEntries> = {
  ah,
  llc,
};
