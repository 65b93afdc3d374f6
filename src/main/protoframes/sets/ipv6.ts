import { cat, fill, hex, u32 } from "../bytes.ts";
import { conversation, SYN_OPTS, SYNACK_OPTS } from "../conversation.ts";
import { dnsQuery } from "../dns.ts";
import { CLIENT6, type Host, ipFrame, SERVER6, udpFrame } from "../hosts.ts";
import { icmp6, udp } from "../layers.ts";
import { ip6b, MAC, V6 } from "../plan.ts";
import { MS, type SetPlan, US } from "../set.ts";
import { clientHello } from "../tls.ts";

/** The group that the server's neighbours reach it by before they know its MAC address. */
const SERVER_GROUP: Host = { mac: MAC.v6mcast(0, 0, 0x20), ip: "ff02::1:ff00:20" };

/** A message about the server's address, with the sender's MAC address as its option. */
function neighbour(from: Host, to: Host, type: number, flags: number, option: number): Buffer {
  const body = cat(u32(flags), ip6b(V6.server), [option, 1], from.mac);
  // A router would have lowered the hop limit: the message comes from the same link.
  return ipFrame(from, to, 58, icmp6(from.ip, to.ip, type, 0, body), { ttl: 255 });
}

/** Options for every hop that say nothing, in front of a datagram. */
const EVERY_HOP = hex("11 00 01 04 00000000");

export const IPV6: SetPlan = {
  id: "ipv6",
  name: "IPv6",
  why: "neighbour discovery, a TCP handshake and a DNS exchange over IPv6, plus a hop-by-hop extension header - the half of the address space a tool is easy to ship without ever having tested",
  gaps: [500 * US, 300 * US, 400 * US, 400 * US, 20 * US, 600 * US, 2 * MS, 1 * MS],
  build: () => {
    const { seg } = conversation(49154, 443, { v6: true, clientSeq: 0x50000, serverSeq: 0xb0000 });
    const datagram = udp(V6.client, V6.server, 4001, 9, fill(64, 0x77));
    return [
      neighbour(CLIENT6, SERVER_GROUP, 135, 0, 1),
      // It was asked for, and is to replace what the client knew.
      neighbour(SERVER6, CLIENT6, 136, 0x60000000, 2),
      seg(true, "S", [], SYN_OPTS),
      seg(false, "SA", [], SYNACK_OPTS),
      seg(true, "A"),
      seg(true, "PA", clientHello()),
      udpFrame(CLIENT6, SERVER6, 53125, 53, dnsQuery(0x77aa, 28)),
      ipFrame(CLIENT6, SERVER6, 0, cat(EVERY_HOP, datagram)),
    ];
  },
};
