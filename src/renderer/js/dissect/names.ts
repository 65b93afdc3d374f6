import { hex, type Names, nameOf } from "./bytes.ts";
import { type DissectionContext, data, type FrameNode, layer, push } from "./nodes.ts";
import { asData } from "./sets.ts";

/** Below this a type field is an IEEE 802.3 length. */
export const FIRST_TYPE = 0x0600;

/** Whether a type names a VLAN tag, which ends in another type. */
export const isTag = (type: number): boolean =>
  type === 0x8100 || type === 0x88a8 || type === 0x9100;

/** Names of EtherTypes. */
export const ETYPE: Names = new Map([
  [0x0800, "IPv4"],
  [0x86dd, "IPv6"],
  [0x0806, "ARP"],
  [0x8100, "802.1Q VLAN"],
  [0x88a8, "802.1ad VLAN"],
  [0x9100, "VLAN (0x9100)"],
  [0x88f7, "PTP"],
  [0x8847, "MPLS"],
  [0x8848, "MPLS multicast"],
  [0x88cc, "LLDP"],
  [0x8809, "Slow Protocols (LACP)"],
  [0x0842, "Wake-on-LAN"],
  [0x8035, "RARP"],
  [0x88e5, "MACsec"],
  [0x8906, "FCoE"],
  [0x6558, "Transparent Ethernet Bridging"],
  [0x88be, "ERSPAN type II"],
  [0x22eb, "ERSPAN type III"],
  [0x8808, "MAC Control (pause)"],
  [0xf1c1, "802.1CB R-TAG"],
  [0x88b5, "Local experimental"],
]);

/** Names of IP protocols and IPv6 next headers. */
export const IPPROTO: Names = new Map([
  [0, "Hop-by-Hop"],
  [1, "ICMP"],
  [2, "IGMP"],
  [4, "IPv4 (IP in IP)"],
  [6, "TCP"],
  [17, "UDP"],
  [41, "IPv6"],
  [43, "Routing"],
  [44, "Fragment"],
  [47, "GRE"],
  [50, "ESP"],
  [51, "AH"],
  [58, "ICMPv6"],
  [59, "No Next Header"],
  [60, "Destination Options"],
  [89, "OSPF"],
  [103, "PIM"],
  [112, "VRRP"],
  [132, "SCTP"],
]);

/** Names of well-known ports, TCP and UDP alike. */
export const PORTS: Names = new Map([
  [20, "FTP data"],
  [21, "FTP"],
  [22, "SSH"],
  [23, "Telnet"],
  [25, "SMTP"],
  [53, "DNS"],
  [67, "DHCP"],
  [68, "DHCP"],
  [69, "TFTP"],
  [80, "HTTP"],
  [102, "ISO-TSAP (S7comm)"],
  [110, "POP3"],
  [123, "NTP"],
  [137, "NetBIOS"],
  [143, "IMAP"],
  [161, "SNMP"],
  [162, "SNMP trap"],
  [179, "BGP"],
  [319, "PTP event"],
  [320, "PTP general"],
  [389, "LDAP"],
  [443, "TLS"],
  [445, "SMB"],
  [502, "Modbus"],
  [514, "Syslog"],
  [1812, "RADIUS"],
  [1883, "MQTT"],
  [2152, "GTP-U"],
  [2222, "EtherNet/IP I/O"],
  [2404, "IEC 104"],
  [3784, "BFD"],
  [4789, "VXLAN"],
  [4840, "OPC UA"],
  [5004, "RTP"],
  [5060, "SIP"],
  [5061, "SIP-TLS"],
  [5094, "HART-IP"],
  [5555, "XCP"],
  [5683, "CoAP"],
  [6081, "Geneve"],
  [8080, "HTTP"],
  [9600, "FINS"],
  [13400, "DoIP"],
  [20000, "DNP3 / cannelloni"],
  [30490, "SOME/IP-SD"],
  [30501, "SOME/IP"],
  [34964, "PROFINET RPC"],
  [44818, "EtherNet/IP"],
  [47808, "BACnet"],
]);

/** Layer key to short name: the core's own, joined by both protocol sets' when they are loaded. */
export const ABBR = new Map([
  ["eth", "Ethernet"],
  ["vlan", "VLAN"],
  ["ip", "IPv4"],
  ["ipv6", "IPv6"],
  ["ext", "IPv6 ext"],
  ["udp", "UDP"],
  ["tcp", "TCP"],
  ["icmp", "ICMP"],
  ["icmpv6", "ICMPv6"],
  ["arp", "ARP"],
  ["vxlan", "VXLAN"],
  ["geneve", "Geneve"],
  ["gre", "GRE"],
  ["erspan", "ERSPAN"],
  ["ptp", "PTP"],
  ["dns", "DNS"],
  ["http", "HTTP"],
  ["tls", "TLS"],
  ["data", "Data"],
  ["preamble", "Preamble"],
  ["fcs", "FCS"],
  ["mpls", "MPLS"],
]);

/** How a layer's heading calls the values it repeats; an empty label leaves the value alone. */
const SUM_LABEL = new Map([
  ["src", "Src"],
  ["dst", "Dst"],
  ["sport", "Src Port"],
  ["dport", "Dst Port"],
  ["seq", "Seq"],
  ["vid", "ID"],
  ["vni", "VNI"],
  ["session", "Session"],
  ["spa", "Sender"],
  ["tpa", "Target"],
  ["ptype", "Protocol"],
  ["type", "Type"],
  ["qname", "Query"],
  ["line", ""],
  ["fcs", ""],
]);

type Presets = readonly (readonly [value: string, label: string])[];

/** The values that a type field is usually set to. */
export const PRESETS: Readonly<Record<"ethertype" | "ipproto" | "port", Presets>> = {
  ethertype: [
    ["0x0800", "IPv4"],
    ["0x86dd", "IPv6"],
    ["0x0806", "ARP"],
    ["0x8100", "802.1Q VLAN"],
    ["0x88a8", "802.1ad QinQ"],
    ["0x9100", "VLAN (0x9100)"],
    ["0x8847", "MPLS"],
    ["0x88f7", "PTP"],
    ["0x88cc", "LLDP"],
    ["0x6558", "Ethernet over GRE"],
    ["0x88be", "ERSPAN type II"],
    ["0x22eb", "ERSPAN type III"],
  ],
  ipproto: [
    ["1", "ICMP"],
    ["2", "IGMP"],
    ["4", "IPv4 in IP"],
    ["6", "TCP"],
    ["17", "UDP"],
    ["41", "IPv6"],
    ["47", "GRE"],
    ["50", "ESP"],
    ["51", "AH"],
    ["58", "ICMPv6"],
    ["132", "SCTP"],
  ],
  port: [
    ["53", "DNS"],
    ["80", "HTTP"],
    ["443", "TLS"],
    ["319", "PTP event"],
    ["320", "PTP general"],
    ["4789", "VXLAN"],
    ["6081", "Geneve"],
  ],
};

/** A type or protocol field: its number (`digits` of hexadecimal), then the name in brackets. */
export function coded(names: Names, value: number, digits?: number): string {
  const number = digits === undefined ? value : hex(value, digits);
  return `${number} (${nameOf(names, value) ?? "unknown"})`;
}

/**
 * Short names of the layers that numbers lead to, for those that the tables above leave out; the
 * protocol sets bring them when they are loaded.
 */
export const LEADS_TO: { etype: Names; ipproto: Names } = { etype: [], ipproto: [] };

/** The names that hold an EtherType's, if it has one. */
export const typeNames = (type: number): Names => (nameOf(ETYPE, type) ? ETYPE : LEADS_TO.etype);

/** A type field's text: the EtherType and its name. */
export const typeText = (type: number): string => coded(typeNames(type), type, 4);

/** The text of an IP protocol's number. */
export const protocolText = (proto: number): string =>
  coded(nameOf(IPPROTO, proto) ? IPPROTO : LEADS_TO.ipproto, proto);

/** A port's text: its number and, if it has one, its name. */
export const portText = (port: number) => {
  const name = nameOf(PORTS, port);
  return name === undefined ? port : `${port} (${name})`;
};

/** A header length counted in words of 4 bytes. */
export const wordsText = (words: number): string => `${words * 4} bytes (${words})`;

/**
 * Shows a payload that has no dissector: as a layer of its name when the protocol has one, else
 * as data.
 */
export function pushNamed(
  ctx: DissectionContext,
  name: string | undefined,
  at: number,
  end: number,
): void {
  if (name === undefined || at >= end) {
    asData(ctx, at, end);
    return;
  }
  const key = name.toLowerCase().replace(/[^a-z0-9]/g, "");
  push(ctx, layer(key, name, at, end - at)).children.push(data(ctx.f, at, end));
}

/** A layer's key without the "#2" of a repeat. */
export function baseKey(key: string): string {
  const repeat = key.indexOf("#");
  return repeat < 0 ? key : key.slice(0, repeat);
}

/** A layer's short name. */
export function abbrOf({ key, name }: FrameNode): string {
  const bracket = name.endsWith(")") ? name.indexOf(" (") : -1;
  return ABBR.get(baseKey(key)) ?? (bracket < 0 ? name : name.slice(0, bracket));
}

interface HeadingPart {
  readonly key: string;
  readonly name: string;
  readonly value: string | null;
}

/** A layer's heading: its name and the values it repeats, as `textOf` shows them. */
export function headingOf<Child extends HeadingPart>(
  {
    name,
    sum,
    children,
  }: {
    readonly name: string;
    readonly sum: readonly string[];
    readonly children: readonly Child[];
  },
  textOf: (child: Child) => string | null = ({ value }) => value,
): string {
  let heading = name;
  for (const key of sum) {
    const child = children.find((each) => each.key === key);
    if (child) {
      const label = SUM_LABEL.get(key) ?? child.name;
      heading += label === "" ? `, ${textOf(child)}` : `, ${label}: ${textOf(child)}`;
    }
  }
  return heading;
}
