import type { TemplateGroups } from "../prim.ts";
import { ETHERNET } from "./packettypes/ethernet.ts";
import { IPV4 } from "./packettypes/ipv4.ts";
import { IPV6 } from "./packettypes/ipv6.ts";
import { TCP } from "./packettypes/tcp.ts";

export const PACKET_TYPES: TemplateGroups = {
  "Packet types › Ethernet": ETHERNET,
  "Packet types › IPv4": IPV4,
  "Packet types › IPv6": IPV6,
  "Packet types › TCP": TCP,
};
