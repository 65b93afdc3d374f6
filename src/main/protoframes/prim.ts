/** The pieces that templates are built of. */

export { fold, sum16 } from "../../core/shared/frame/checksum.ts";
export { crc32 } from "../../core/shared/frame/crc32.ts";
export { arpFrame } from "./arp.ts";
export { ascii, cat, counted, crlf, fill, hex, le32, u8, u16, u32 } from "./bytes.ts";
export { conversation } from "./conversation.ts";
export { bootp, dhcpFrame } from "./dhcp.ts";
export { dnsQuery, QNAME } from "./dns.ts";
export {
  CLIENT,
  CLIENT6,
  type Host,
  ipFrame,
  ROUTER,
  SERVER,
  SERVER6,
  udpFrame,
} from "./hosts.ts";
export { eth, gre, icmp4, icmp6, ip4, ip6, pad60, tcp, udp } from "./layers.ts";
export { tlv } from "./lldp.ts";
export { ntpFrame } from "./ntp.ts";
export { IP, ip4b, ip6b, MAC, V6 } from "./plan.ts";
export { PTP_CLOCK, ptpHdr, ptpStamp } from "./ptp.ts";
export { rawFrame, udpBody } from "./template.ts";
export { clientHello } from "./tls.ts";
export { sipFrom, tone } from "./voice.ts";
