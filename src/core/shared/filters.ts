/** What the filters in a unit's hardware go by: packet types, and the fields of a header. */

/**
 * The bit each packet type holds in the unit's type-filter mask; a set bit lets the type through.
 * `valid` is every frame with a good FCS: clearing it leaves the broken frames alone.
 */
export const TYPE_BITS = {
  valid: 0,
  ipv4: 1,
  ipv6: 2,
  arp: 3,
  broadcast: 4,
  multicast: 5,
  unicast: 6,
  tcp: 7,
  udp: 8,
  icmp: 9,
  igmp: 10,
  https: 11,
  http: 12,
  ftp: 13,
  dns: 14,
  dhcp: 17,
  ssh: 18,
  sip: 19,
  smb: 20,
  fin: 21,
  syn: 22,
  rst: 23,
  psh: 24,
  ack: 25,
  zerowin: 29,
  quic: 30,
  vlan: 31,
  ntp: 32,
  snmp: 33,
  mdns: 34,
  dhcpv6: 35,
  rdp: 36,
  syslog: 37,
  vxlan: 38,
  ldap: 39,
  kerberos: 40,
  tftp: 41,
  telnet: 42,
  ptp: 43,
  netflow: 44,
  ike: 45,
  l2other: 61,
  l4other: 63,
} as const;

export type PacketType = keyof typeof TYPE_BITS;

/** Which fields a field filter compares, and how it reads the addresses. */
export const FIELD_FLAGS = {
  IPV6: 0x01,
  DST_MAC: 0x02,
  SRC_MAC: 0x04,
  DST_IP: 0x08,
  SRC_IP: 0x10,
  DST_PORT: 0x20,
  SRC_PORT: 0x40,
  VLAN_ID: 0x80,
} as const;

/** Pairs of fields of which either side may match; without it, each side has its own. */
export const EITHER_SIDE = { MAC: 0x1, IP: 0x2, PORT: 0x4 } as const;
