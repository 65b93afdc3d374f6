/** The pieces that templates are built of. */

export { fold, sum16 } from "../../core/shared/frame/checksum.ts";
export { crcCcitt, crcDnp, crcModbus } from "../../core/shared/frame/crc16.ts";
export { crc32 } from "../../core/shared/frame/crc32.ts";
export { arpFrame } from "./arp.ts";
export { ber, berInt, berText, oid } from "./ber.ts";
export {
  ascii,
  type Bytes,
  cat,
  counted,
  crlf,
  fill,
  hex,
  layout,
  le16,
  le32,
  measured,
  u8,
  u16,
  u32,
} from "./bytes.ts";
export { conversation, overTcp, SYNACK_OPTS } from "./conversation.ts";
export { bootp, dhcpFrame, discover } from "./dhcp.ts";
export { addressAnswer, dnsQuery, QNAME, question } from "./dns.ts";
export {
  CLIENT,
  CLIENT_LINK,
  CLIENT6,
  type Host,
  ipFrame,
  listeners,
  overUdp,
  pieces,
  ROUTER,
  ROUTER_LINK,
  ROUTER6,
  SERVER,
  SERVER6,
  udpFrame,
} from "./hosts.ts";
export { httpAnswer } from "./http.ts";
export { cotpData, tpkt } from "./iso.ts";
export { eth, gre, icmp4, icmp6, ip4, ip6, pad60, pseudoSum, summed, tcp, udp } from "./layers.ts";
export { ciscoSnap, llcFrame } from "./llc.ts";
export { lldpFrame, tlv } from "./lldp.ts";
export { advertisement, onLink, solicitation } from "./ndp.ts";
export { ntpFrame, SINCE_1900 } from "./ntp.ts";
export { echoReply, echoRequest, pingBody } from "./ping.ts";
export { HOST, IP, ip4b, ip6b, MAC, NOW, V6 } from "./plan.ts";
export { PTP_CLOCK, ptpHdr, ptpStamp } from "./ptp.ts";
export { invite } from "./sip.ts";
export {
  rawFrame,
  type Template,
  type TemplateFrame,
  type TemplateGroups,
  udpBody,
} from "./template.ts";
export { ABILITIES, appData, clientHello, extension, offer, serverHello } from "./tls.ts";
export { FAR, inErspan3, inGeneve, NEAR, START } from "./tunnels.ts";
export { sipFrom, sound, tone } from "./voice.ts";
