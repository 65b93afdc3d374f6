import { wording } from "../../../core/shared/wording.ts";
import { cat, fill, hex } from "../bytes.ts";
import { conversation, SYN_OPTS, SYNACK_OPTS } from "../conversation.ts";
import { dnsQuery } from "../dns.ts";
import { CLIENT6, ipFrame, SERVER6, udpFrame } from "../hosts.ts";
import { udp } from "../layers.ts";
import { advertisement, solicitation } from "../ndp.ts";
import { V6 } from "../plan.ts";
import { MS, type SetPlan, US } from "../set.ts";
import { clientHello } from "../tls.ts";

/** Options for every hop that say nothing, in front of a datagram. */
const EVERY_HOP = hex("11 00 01 04 00000000");

export const IPV6: SetPlan = {
  id: "ipv6",
  name: wording("IPv6"),
  why: wording(
    "neighbour discovery, a TCP handshake and a DNS exchange over IPv6, plus a hop-by-hop extension header - the half of the address space a tool is easy to ship without ever having tested",
  ),
  gaps: [500 * US, 300 * US, 400 * US, 400 * US, 20 * US, 600 * US, 2 * MS, 1 * MS],
  build: () => {
    const { seg } = conversation(49154, 443, { v6: true, clientSeq: 0x50000, serverSeq: 0xb0000 });
    const datagram = udp(V6.client, V6.server, 4001, 9, fill(64, 0x77));
    return [
      solicitation(CLIENT6),
      advertisement(SERVER6, CLIENT6),
      seg(true, "S", [], SYN_OPTS),
      seg(false, "SA", [], SYNACK_OPTS),
      seg(true, "A"),
      seg(true, "PA", clientHello()),
      udpFrame(CLIENT6, SERVER6, 53125, 53, dnsQuery(0x77aa, 28)),
      ipFrame(CLIENT6, SERVER6, 0, cat(EVERY_HOP, datagram)),
    ];
  },
};
