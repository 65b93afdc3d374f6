/** Every packet type by its layer, in the order of the page. */

import type { PacketType } from "../../../../core/shared/filters.ts";

/**
 * One heading with its chips. The page builds a chip group from each entry and hides the group
 * while the chip named by `within` is off. Hiding changes no chip, so the hidden ones keep their
 * state and still count in the selection.
 */
interface TypeGroup {
  readonly title: string;
  /** Shown while this type passes. */
  readonly within?: PacketType;
  /**
   * A name may stand here only once: the page keeps its chips in a map by name, so a second chip
   * of the same name would take the place of the first, which would then no longer be read.
   */
  readonly types: readonly {
    /**
     * The key under which the unit's record tells whether the type passes, and under which the
     * choice is written back.
     */
    readonly name: PacketType;
    readonly label: string;
    /** The first bitstream that tells the type apart. */
    readonly since?: number;
  }[];
}

/**
 * Entries that carry this get a chip from bitstream 446 on; the others count as 0 and always get
 * one. On 445, ARP is shown but Unicast is not.
 */
const since = 446;

/**
 * The order matters for the layout alone, since selections are made and read by name. Each name
 * also needs its entry in TYPE_BITS.
 */
export const TYPE_GROUPS: readonly TypeGroup[] = [
  {
    title: "Layer 2",
    types: [
      { name: "unicast", label: "Unicast", since },
      { name: "broadcast", label: "Broadcast", since },
      { name: "multicast", label: "Multicast", since },
      { name: "arp", label: "ARP" },
      { name: "vlan", label: "VLAN tagged" },
      { name: "l2other", label: "L2 Other" },
    ],
  },
  {
    title: "Layer 3",
    types: [
      { name: "ipv4", label: "IPv4" },
      { name: "ipv6", label: "IPv6" },
      { name: "icmp", label: "ICMP" },
      { name: "igmp", label: "IGMP" },
    ],
  },
  {
    title: "Layer 4",
    types: [
      { name: "tcp", label: "TCP" },
      { name: "udp", label: "UDP" },
      { name: "l4other", label: "L4 Other" },
    ],
  },
  {
    title: "TCP flags",
    within: "tcp",
    types: [
      { name: "syn", label: "SYN" },
      { name: "ack", label: "ACK" },
      { name: "rst", label: "RST" },
      { name: "fin", label: "FIN" },
      { name: "psh", label: "PUSH" },
      { name: "zerowin", label: "Zero window" },
    ],
  },
  {
    title: "Layer 7",
    types: [
      { name: "http", label: "HTTP (TCP 80)" },
      { name: "https", label: "HTTPS (TCP 443)" },
      { name: "quic", label: "QUIC (UDP 443)" },
      { name: "dns", label: "DNS (TCP/UDP 53)" },
      { name: "mdns", label: "mDNS (UDP 5353)", since },
      { name: "dhcp", label: "DHCP (UDP 67/68)" },
      { name: "dhcpv6", label: "DHCPv6 (UDP 546/547)", since },
      { name: "ntp", label: "NTP (UDP 123)", since },
      { name: "ptp", label: "PTP (UDP 319/320)", since },
      { name: "snmp", label: "SNMP (UDP 161/162)", since },
      { name: "syslog", label: "Syslog (514, TLS 6514)", since },
      { name: "netflow", label: "NetFlow/IPFIX (UDP 2055/4739)", since },
      { name: "ssh", label: "SSH (TCP 22)" },
      { name: "telnet", label: "Telnet (TCP 23)", since },
      { name: "rdp", label: "RDP (TCP 3389)", since },
      { name: "ftp", label: "FTP (TCP 20/21)" },
      { name: "tftp", label: "TFTP (UDP 69)", since },
      { name: "smb", label: "SMB (TCP 445/139)" },
      { name: "ldap", label: "LDAP (TCP 389/636)", since },
      { name: "kerberos", label: "Kerberos (88)", since },
      { name: "ike", label: "IKE (UDP 500/4500)", since },
      { name: "vxlan", label: "VXLAN (UDP 4789)", since },
      { name: "sip", label: "SIP (TCP/UDP 5060/5061)" },
    ],
  },
];
