import {
  type Bytes,
  CLIENT,
  CLIENT_LINK,
  cat,
  counted,
  discover,
  fill,
  hex,
  IP,
  ip4b,
  ip6b,
  layout,
  listeners,
  MAC,
  ROUTER,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const option = (code: number, value: Bytes): Buffer => cat(u16(code), counted(2, value));

/** It looks for a server and wants an address, the name servers and the domains to search. */
const solicit = (): Buffer =>
  cat(
    hex("01 4B5601"),
    option(1, cat(hex("0003 0001"), MAC.client)),
    option(6, hex("0017 0018")),
    option(8, u16(0)),
    option(3, cat(u32(1), u32(0), u32(0))),
  );

/** An IPv4 address where there is room for one of IPv6. */
const mapped = (address: string): Buffer => cat(ip6b("::ffff:0:0").subarray(0, 12), ip4b(address));

/** It wants to be reached from outside at TCP port 80, for an hour. */
const portMapping = (): Buffer =>
  layout({
    version: 2,
    map: 1,
    reserved: u16(0),
    lifetime: u32(3600),
    client: mapped(IP.client),
    nonce: fill(12, 0x9c9),
    protocol: 6,
    reserved2: [0, 0, 0],
    inside: u16(80),
    outside: u16(0),
    address: mapped(IP.any),
  });

export const ADDRESSES: readonly Template[] = [
  { id: "dhcp", name: "DHCP discover", build: discover },
  {
    id: "dhcpv6",
    name: "DHCPv6 solicit",
    build: () => udpFrame(CLIENT_LINK, listeners("ff02::1:2"), 546, 547, solicit()),
  },
  {
    id: "pcp",
    name: "PCP port mapping",
    build: () => udpFrame(CLIENT, ROUTER, 49152, 5351, portMapping()),
  },
];
