import type { TemplateGroups } from "../prim.ts";
import { ICMP } from "./icmp/icmp.ts";
import { ICMPV6 } from "./icmp/icmpv6.ts";
import { NDP } from "./icmp/ndp.ts";

export const ICMP_AND_NDP: TemplateGroups = {
  "ICMP & NDP › ICMP": ICMP,
  "ICMP & NDP › ICMPv6": ICMPV6,
  "ICMP & NDP › Neighbor discovery": NDP,
};
