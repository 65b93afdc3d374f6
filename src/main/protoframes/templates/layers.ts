/** Plain frames of the usual layers. */

import { arpRequest } from "../arp.ts";
import { cat, u16 } from "../bytes.ts";
import { conversation, SYN_OPTS } from "../conversation.ts";
import { CLIENT, CLIENT6, ipFrame, ROUTER, SERVER6, udpFrame } from "../hosts.ts";
import { icmp6 } from "../layers.ts";
import { echoRequest, pingBody } from "../ping.ts";
import { type Template, udpBody } from "../template.ts";
import { v4udp } from "./plain.ts";

const syn = (v6: boolean): Buffer => conversation(49152, 80, { v6 }).seg(true, "S", [], SYN_OPTS);

export const LAYERS: readonly Template[] = [
  { id: "udp4", name: "Ethernet + IPv4 + UDP", build: () => v4udp() },
  { id: "tcp4syn", name: "IPv4 + TCP SYN", build: () => syn(false) },
  {
    id: "icmp4",
    name: "IPv4 + ICMP echo request",
    build: () => ipFrame(CLIENT, ROUTER, 1, echoRequest(0x0abc), { id: 0xa001 }),
  },
  {
    id: "udp6",
    name: "IPv6 + UDP",
    build: () => udpFrame(CLIENT6, SERVER6, 49152, 9, udpBody(18)),
  },
  { id: "tcp6syn", name: "IPv6 + TCP SYN", build: () => syn(true) },
  {
    id: "icmp6",
    name: "IPv6 + ICMPv6 echo request",
    build: () => {
      const body = cat(u16(0x0abc), u16(1), pingBody(32, 1));
      return ipFrame(CLIENT6, SERVER6, 58, icmp6(CLIENT6.ip, SERVER6.ip, 128, 0, body));
    },
  },
  { id: "arp", name: "ARP request", build: arpRequest },
  { id: "vlan", name: "802.1Q VLAN + IPv4 + UDP", build: () => v4udp([{ vid: 100 }]) },
  {
    id: "qinq",
    name: "QinQ + IPv4 + UDP",
    build: () => v4udp([{ tpid: 0x88a8, vid: 200 }, { vid: 100 }]),
  },
];
