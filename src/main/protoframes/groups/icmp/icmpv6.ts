import {
  type Bytes,
  CLIENT6,
  cat,
  type Host,
  icmp6,
  ip6,
  ipFrame,
  pingBody,
  ROUTER6,
  SERVER6,
  type Template,
  u16,
  u32,
  udp,
  V6,
} from "../../prim.ts";

/** The client's datagram that could not be delivered. */
const undelivered = (length: number, hopLimit = 64): Buffer =>
  ip6(
    V6.client,
    V6.server,
    17,
    udp(V6.client, V6.server, 49152, 33434, Buffer.alloc(length)),
    hopLimit,
  );

const NO_MORE = u32(0);
/** As much of it as fits a packet that every link can carry. */
const QUOTED = 1280 - 48;

const toClient = (from: Host, type: number, code: number, body: Bytes): Buffer =>
  ipFrame(from, CLIENT6, 58, icmp6(from.ip, CLIENT6.ip, type, code, body));

const error = (from: Host, type: number, code: number, rest: Buffer, datagram: Buffer): Buffer =>
  toClient(from, type, code, cat(rest, datagram.subarray(0, QUOTED)));

export const ICMPV6: readonly Template[] = [
  {
    id: "icmp6-reply",
    name: "ICMPv6 echo reply",
    build: () => toClient(SERVER6, 129, 0, cat(u16(0x0abc), u16(1), pingBody(32, 1))),
  },
  {
    id: "icmp6-port",
    name: "ICMPv6 destination unreachable, port",
    build: () => error(SERVER6, 1, 4, NO_MORE, undelivered(32)),
  },
  {
    id: "icmp6-mtu",
    name: "ICMPv6 packet too big, MTU 1400",
    build: () => error(ROUTER6, 2, 0, u32(1400), undelivered(1452)),
  },
  {
    id: "icmp6-hops",
    name: "ICMPv6 time exceeded, as traceroute sees it",
    build: () => error(ROUTER6, 3, 0, NO_MORE, undelivered(32, 1)),
  },
];
