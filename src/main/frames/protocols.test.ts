import { expect, it } from "vitest";
import { baseKey } from "../../renderer/js/dissect/names.ts";
import { rowsOf } from "../../renderer/js/dissect/protocols/families.ts";
import { chainText, dissect } from "../../renderer/js/dissect.ts";
import { tshark } from "../protoframes/testing/tshark.ts";
import { GROUP_OF } from "../protoframes_more.ts";
import { template, templates } from "./catalogue.ts";

/**
 * What the templates kept by group are: how tshark's protocol column begins, a layer that our
 * dissection finds, and their ids. Of a protocol that it doesn't know, tshark names the carrier.
 */
const PROTOCOLS: readonly (readonly [theirs: string, ours: string, ids: string])[] = [
  ["STP", "STP", "stp stp-tcn rstp mstp pvst"],
  ["LLDP", "LLDP", "lldp-full"],
  ["CDP", "CDP", "cdp"],
  ["DTP", "DTP", "dtp"],
  ["VTP", "VTP", "vtp"],
  ["UDLD", "UDLD", "udld"],
  ["LACP", "LACP", "lacp"],
  ["MAC CTRL", "MAC Control", "pause pfc"],
  ["LOOP", "LOOP", "loop"],
  ["WOL", "WoL", "wol"],
  ["EAP", "EAPoL", "eapol-start eap-request eap-response mka"],
  ["MACSEC", "MACsec", "macsec"],
  ["ARP", "ARP", "arp-reply arp-gratuitous arp-probe"],
  ["RARP", "ARP", "rarp"],

  ["ICMP", "ICMP", "icmp-reply icmp-port icmp-mtu icmp-ttl icmp-redirect icmp-timestamp"],
  ["ICMPv6", "ICMPv6", "icmp6-reply icmp6-port icmp6-mtu icmp6-hops ndp-rs ndp-ra ndp-ns ndp-na"],

  ["RIPv2", "RIP", "rip"],
  ["RIPng", "RIPng", "ripng"],
  ["OSPF", "OSPF", "ospf ospf3"],
  ["EIGRP", "EIGRP", "eigrp"],
  ["ISIS", "IS-IS", "isis"],
  ["BGP", "BGP", "bgp-open bgp-update bgp-keepalive"],
  ["LDP", "LDP", "ldp"],
  ["BFD", "BFD", "bfd"],
  ["VRRP", "VRRP", "vrrp2 vrrp3 vrrp3-v6"],
  ["HSRP", "HSRP", "hsrp hsrp2"],
  ["GLBP", "GLBP", "glbp"],
  ["IGMP", "IGMP", "igmp-query igmp-report igmp-leave igmp3-report"],
  ["ICMPv6", "ICMPv6", "mld-query mld2-report"],
  ["PIM", "PIM", "pim-hello pim-join pim-register"],

  ["ISAKMP", "ISAKMP", "ike ike-nat"],
  ["UDPENCAP", "NAT-T", "natt"],
  ["ESP", "ESP", "esp esp-udp"],
  ["ICMP", "AH", "ah"],
  ["PPPoED", "PPPoE", "pppoe-padi"],
  ["PPP", "LCP", "ppp-lcp ppp-echo ppp-ipcp"],
  ["ICMP", "PPP", "ppp-ip"],
  ["L2TPv3", "L2TPv3", "l2tp-start"],
  ["0x88b5", "L2TPv3", "l2tp-data"],
  ["ICMP", "GRE", "gre"],
  ["ICMP", "Geneve", "geneve"],
  ["ICMP", "ERSPAN", "erspan3"],
  ["ICMPv6", "IPv6", "6in4"],
  ["ICMP", "MPLS", "mpls"],
  ["CAPWAP", "CAPWAP", "capwap"],

  ["0x88b5", "Local experimental", "eth-broadcast eth-multicast eth-longest"],
  ["UDP", "LLC", "eth-snap"],
  ["UDP", "IPv4", "ip4-broadcast ip4-multicast ip4-options"],
  ["IPv4", "IPv4", "ip4-fragments"],
  ["UDP", "IPv6", "ip6-multicast"],
  ["UDP", "IPv6 ext", "ip6-hop-by-hop ip6-destination ip6-segments"],
  ["IPv6", "IPv6 ext", "ip6-fragments"],
  ["TCP", "TCP [SYN, ACK]", "tcp-synack"],
  ["TCP", "TCP [ACK]", "tcp-ack tcp-data"],
  ["TCP", "TCP [FIN, ACK]", "tcp-fin"],
  ["TCP", "TCP [RST, ACK]", "tcp-rst"],

  ["HTTP", "HTTP", "http-post http-answer"],
  ["TLS", "TLS", "tls tls-server tls-data"],
  ["QUIC", "QUIC", "quic"],
  ["DTLS", "DTLS", "dtls"],
  ["SMTP", "SMTP", "smtp"],
  ["POP", "POP", "pop"],
  ["IMAP", "IMAP", "imap"],
  ["FTP", "FTP", "ftp"],
  ["SMB2", "SMB2", "smb2"],
  ["SSH", "SSH", "ssh"],
  ["TELNET", "Telnet", "telnet"],
  ["RDP", "RDP", "rdp"],
  ["SIP", "SIP", "sip"],
  ["RTP", "RTP", "rtp"],
  ["STUN", "STUN", "stun"],
  ["MQTT", "MQTT", "mqtt mqtt-publish"],
  ["MQTT-SN", "MQTT-SN", "mqttsn"],
  ["CoAP", "CoAP", "coap"],
  ["WebSocket", "WebSocket", "websocket"],
  ["UDP", "Matter", "matter"],
  ["RTPS", "RTPS", "rtps"],

  ["DHCP", "DHCP", "dhcp"],
  ["DHCPv6", "DHCPv6", "dhcpv6"],
  ["PCP", "PCP", "pcp"],
  ["DNS", "DNS", "dns-answer"],
  ["MDNS", "DNS", "mdns"],
  ["LLMNR", "DNS", "llmnr"],
  ["NBNS", "NBNS", "nbns"],
  ["SSDP", "SSDP", "ssdp"],
  ["UDP", "WS-Discovery", "wsd"],
  ["NTP", "NTP", "ntp ntp-server"],
  ["SNMP", "SNMP", "snmp snmp-trap snmp3"],
  ["Syslog", "Syslog", "syslog"],
  ["IPMB", "RMCP", "ipmi"],
  ["UDP", "IP SLA", "ipsla"],
  ["TCP", "Zabbix", "zabbix"],
  ["CFLOW", "NetFlow", "netflow5 netflow9"],
  ["CFLOW", "IPFIX", "ipfix"],
  ["RADIUS", "RADIUS", "radius"],
  ["TACACS+", "TACACS+", "tacacs"],
  ["TFTP", "TFTP", "tftp"],
  ["LPD", "LPD", "lpd"],
  ["TCP", "Raw print", "rawprint"],
  ["ECHO", "Echo", "echo"],
  ["UDP", "Discard", "discard"],
  ["DAYTIME", "Daytime", "daytime"],
  ["Chargen", "Chargen", "chargen"],
  ["TIME", "Time", "time"],
  ["WHOIS", "WHOIS", "whois"],

  ["PN-DCP", "PN-DCP", "pn-dcp"],
  ["PNIO", "PROFINET RT", "pn-rt"],
  ["PNIO-AL", "PN Alarm", "pn-alarm"],
  ["PN-PTCP", "PTCP", "ptcp"],
  ["PNIO-CM", "DCE/RPC", "dcerpc"],
  ["ENIP", "EtherNet/IP", "enip enip-list"],
  ["CIP", "EtherNet/IP", "enip-read"],
  ["CIP I/O", "CIP I/O", "cip-io"],
  ["DLR", "DLR", "dlr"],
  ["ECAT", "EtherCAT", "ethercat ethercat-coe"],
  ["POWERLINK", "POWERLINK", "epl-soc epl-preq"],
  ["SIII", "SERCOS III", "sercos"],
  ["0x890f", "CC-Link IE", "cclink"],
  ["Modbus/TCP", "Modbus/TCP", "modbus modbus-answer"],
  ["Modbus RTU", "Modbus RTU", "modbus-rtu"],
  ["COTP", "COTP", "cotp"],
  ["S7COMM", "S7comm", "s7-setup s7-read"],
  ["OMRON", "FINS", "fins"],
  ["TCP", "SLMP", "slmp"],
  ["TCP", "SRTP", "srtp"],
  ["OpcUa", "OPC UA", "opcua opcua-open"],
  ["0xb62c", "OPC UA UADP", "uadp"],
  ["UDP", "OPC UA UADP", "uadp-udp"],
  ["GOOSE", "GOOSE", "goose"],
  ["IEC61850 Sampled Values", "SV", "sv"],
  ["R-GOOSE", "R-GOOSE/R-SV", "rgoose"],
  ["GOOSE", "HSR", "hsr"],
  ["GOOSE", "PRP", "prp"],
  ["MMS", "MMS", "mms"],
  ["IEC 60870-5", "IEC 104", "iec104 iec104-start"],
  ["DNP 3.0", "DNP3", "dnp3"],
  ["SYNCHROPHASOR", "C37.118", "synphasor"],
  ["TCP", "DLMS", "dlms"],
  ["BACnet", "BACnet APDU", "bacnet bacnet-read"],
  ["KNXnet/IP", "KNXnet/IP", "knx knx-write"],
  ["LON", "CN/IP", "lon"],
  ["TCP", "M-Bus", "mbus"],
  ["HART_IP", "HART-IP", "hart hart-command"],
  ["FF", "FF HSE", "ffhse"],
  ["PN-MRP", "MRP", "mrp"],

  ["SOME/IP", "SOME/IP", "someip someip-event"],
  ["SOME/IP-SD", "SOME/IP-SD", "someip-sd"],
  ["DoIP", "DoIP", "doip-identify doip-announce doip"],
  ["UDS", "UDS", "uds uds-read uds-answer"],
  ["UDP", "XCP", "xcp"],
  ["IEEE1722", "AVTP", "avtp avtp-clock"],
  ["H.264", "AVTP", "avtp-video"],
  ["IEEE1722-1", "AVDECC ADP", "adp"],
  ["ACF-CAN", "ACF CAN", "acf-can"],
  ["ACF-CAN", "ACF CAN Brief", "acf-can-brief"],
  ["ACF-LIN", "ACF LIN", "acf-lin"],
  ["UDP", "cannelloni", "cannelloni"],
  ["PDU Transport", "AUTOSAR PDU", "autosar-pdu"],
  ["HomePlug AV", "HomePlug AV", "homeplug"],

  ["UDP", "AFDX", "afdx"],
  ["UDP", "ARINC 429", "a429"],
  ["UDP", "ARINC 825", "a825"],
  ["TTE", "TTE PCF", "tte"],
  ["UDP", "MIL-STD-1553", "ch10"],
  ["CCSDS", "CCSDS", "ccsds"],
  ["DIS", "DIS", "dis"],
  ["UDP", "STANAG 4586", "stanag"],
];

const framesOf = (id: string): readonly Buffer[] => (template(id) ?? []).map(({ data }) => data);

it("tshark and our dissection name the protocol of each template kept by group", async () => {
  const expected = PROTOCOLS.flatMap(([theirs, ours, ids]) =>
    ids.split(" ").map((id) => ({ id, theirs, ours })),
  );
  expect(expected.map(({ id }) => id).sort()).toEqual([...GROUP_OF.keys()].sort());
  const frames = expected.map(({ id }) => ({ name: id, data: framesOf(id)[0] ?? Buffer.of() }));
  const columns = await tshark(frames, ["-T", "fields", "-e", "_ws.col.Protocol"]);
  const found = columns.split("\n");
  const wrong = expected.flatMap(({ id, theirs, ours }, i) => {
    const column = found[i] ?? "";
    const chain = chainText(frames[i]?.data ?? Buffer.of());
    const right = column.startsWith(theirs) && chain.split(" › ").includes(ours);
    return right ? [] : [`${id}: ${column}, ${chain}`];
  });
  expect(wrong).toEqual([]);
});

it("every group of the menu has templates, and every template one of these groups", () => {
  const groups = templates().map(({ group }) => group.split(" › ", 1)[0] ?? "");
  expect([...new Set(groups)].sort()).toEqual([
    ...["Application", "Automotive", "Avionics & Defence", "Ethernet / IP", "ICMP & NDP"],
    ...["Layer 2 control", "OT / Industrial", "Packet types", "Raw", "Routing & multicast"],
    ...["Services", "TSN", "Tunnels", "VPN & tunnels"],
  ]);
});

it("every protocol that the dissection knows has a template", () => {
  const known = Object.entries({ ...rowsOf("proto").short, ...rowsOf("more").short });
  const offered = new Set(
    templates().flatMap(({ id }) =>
      framesOf(id).flatMap((frame) => dissect(frame).map(({ key }) => baseKey(key))),
    ),
  );
  const missing = known.filter(([key]) => !offered.has(key)).map(([, name]) => name);
  // What AVTP carries of other buses than CAN and LIN.
  expect(missing).toEqual(["ACF"]);
});
