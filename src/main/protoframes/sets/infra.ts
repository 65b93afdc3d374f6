import { wording } from "../../../core/shared/wording.ts";
import { arpFrame, arpRequest } from "../arp.ts";
import { ascii, cat, hex } from "../bytes.ts";
import { asked, BROADCAST, bootp, DHCP, dhcpFrame, discover, END } from "../dhcp.ts";
import { CLIENT, ipFrame, ROUTER, udpFrame } from "../hosts.ts";
import { lldpFrame, tlv } from "../lldp.ts";
import { ntpFrame } from "../ntp.ts";
import { echoReply, echoRequest } from "../ping.ts";
import { IP, ip4b, MAC } from "../plan.ts";
import { MS, type SetPlan, US } from "../set.ts";

const PING = 0x0abc;
const PING_ID = { id: 0xa001 };

const LEASED = IP.client;
const ROUTER_IP = ip4b(IP.router);
const SERVER_ID = cat(hex("36 04"), ROUTER_IP);
/** An hour's lease, the mask of the net, and the way out of it. */
const LEASE = cat(SERVER_ID, hex("33 04 00000E10  01 04 FFFFFF00  03 04"), ROUTER_IP, END);

const leased = (messageType: Buffer): Buffer =>
  dhcpFrame(false, bootp(DHCP.offer, IP.any, LEASED, BROADCAST, cat(messageType, LEASE)));

export const INFRA: SetPlan = {
  id: "infra",
  name: wording("Segment background"),
  why: wording(
    "ARP, ICMP echo, a whole DHCP lease, NTP, LLDP and syslog - the traffic every real link carries under the payload, and the frames a discovery or inventory tool is looking for",
  ),
  gaps: [
    ...[200 * US, 5 * MS, 1 * MS, 20 * MS, 4 * MS, 2 * MS],
    ...[4 * MS, 30 * MS, 30 * MS, 100 * MS, 200 * MS, 600 * MS],
  ],
  build: () => [
    arpRequest(),
    arpFrame(2, MAC.router, IP.router, MAC.client, IP.client, MAC.client),
    ipFrame(CLIENT, ROUTER, 1, echoRequest(PING), PING_ID),
    ipFrame(ROUTER, CLIENT, 1, echoReply(PING), PING_ID),
    discover(),
    leased(hex("35 01 02")),
    asked(DHCP.request, cat(hex("35 01 03  32 04"), ip4b(LEASED), SERVER_ID)),
    leased(hex("35 01 05")),
    ntpFrame(3, true),
    ntpFrame(4, false),
    lldpFrame(tlv(6, ascii("Prepared frames, protocol set"))),
    udpFrame(
      CLIENT,
      ROUTER,
      51000,
      514,
      ascii("<134>1 2026-09-08T12:00:00Z kelvane generator - - - prepared frames, protocol set"),
    ),
  ],
};
