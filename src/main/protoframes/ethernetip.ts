/** The first things to add: plain frames of the usual layers. */

import { cat, u16 } from "./bytes.ts";
import { conversation, SYN_OPTS } from "./conversation.ts";
import { eth, icmp4, icmp6, ip4, ip6, pad60, pingBody, type Tag, udp } from "./layers.ts";
import { IP, MAC, V6 } from "./plan.ts";
import { type Template, udpBody } from "./template.ts";

const v4udp = (tags: readonly Tag[] = []): Buffer =>
  pad60(
    cat(
      eth(MAC.server, MAC.client, 0x0800, tags),
      ip4(IP.client, IP.server, 17, udp(IP.client, IP.server, 49152, 9, udpBody(18))),
    ),
  );

const synOf = (v6: boolean): Buffer => conversation(49152, 80, { v6 }).seg(true, "S", [], SYN_OPTS);

export const TEMPLATES: readonly Template[] = [
  { id: "udp4", name: "Ethernet + IPv4 + UDP", build: () => v4udp() },
  { id: "tcp4syn", name: "IPv4 + TCP SYN", build: () => synOf(false) },
  {
    id: "icmp4",
    name: "IPv4 + ICMP echo request",
    build: () => {
      const ping = icmp4(8, 0, cat(u16(0x0abc), u16(1)), pingBody(56, 1));
      return cat(
        eth(MAC.router, MAC.client, 0x0800),
        ip4(IP.client, IP.router, 1, ping, { id: 0xa001 }),
      );
    },
  },
  {
    id: "udp6",
    name: "IPv6 + UDP",
    build: () =>
      cat(
        eth(MAC.server, MAC.client, 0x86dd),
        ip6(V6.client, V6.server, 17, udp(V6.client, V6.server, 49152, 9, udpBody(18))),
      ),
  },
  { id: "tcp6syn", name: "IPv6 + TCP SYN", build: () => synOf(true) },
  {
    id: "icmp6",
    name: "IPv6 + ICMPv6 echo request",
    build: () => {
      const echo = cat(u16(0x0abc), u16(1), pingBody(32, 1));
      return cat(
        eth(MAC.server, MAC.client, 0x86dd),
        ip6(V6.client, V6.server, 58, icmp6(V6.client, V6.server, 128, 0, echo)),
      );
    },
  },
  {
    id: "vlan",
    name: "802.1Q VLAN + IPv4 + UDP",
    build: () => v4udp([{ vid: 100 }]),
  },
  {
    id: "qinq",
    name: "QinQ + IPv4 + UDP",
    build: () => v4udp([{ tpid: 0x88a8, vid: 200 }, { vid: 100 }]),
  },
  {
    id: "raw",
    name: "Raw Ethernet, payload pattern",
    build: () =>
      cat(
        eth(MAC.server, MAC.client, 0x88b5),
        Array.from({ length: 46 }, (_, i) => i),
      ),
  },
];
