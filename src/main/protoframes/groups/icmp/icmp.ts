import {
  CLIENT,
  cat,
  echoReply,
  type Host,
  hex,
  IP,
  icmp4,
  ip4,
  ip4b,
  ipFrame,
  ROUTER,
  SERVER,
  type Template,
  u16,
  u32,
  udp,
} from "../../prim.ts";

/** The client's datagram that could not be delivered. */
const undelivered = (length: number, ttl = 64): Buffer =>
  ip4(IP.client, IP.server, 17, udp(IP.client, IP.server, 49152, 33434, Buffer.alloc(length)), {
    ttl,
  });

const NO_MORE = u32(0);
/** Its header and the eight bytes behind, by which the sender knows it again. */
const QUOTED = 28;

const toClient = (from: Host, message: Buffer): Buffer => ipFrame(from, CLIENT, 1, message);

const error = (from: Host, type: number, code: number, rest: Buffer, datagram: Buffer): Buffer =>
  toClient(from, icmp4(type, code, rest, datagram.subarray(0, QUOTED)));

export const ICMP: readonly Template[] = [
  { id: "icmp-reply", name: "ICMP echo reply", build: () => toClient(ROUTER, echoReply(0x0abc)) },
  {
    id: "icmp-port",
    name: "ICMP destination unreachable, port",
    build: () => error(SERVER, 3, 3, NO_MORE, undelivered(32)),
  },
  {
    id: "icmp-mtu",
    name: "ICMP fragmentation needed, MTU 1400",
    build: () => error(ROUTER, 3, 4, cat(u16(0), u16(1400)), undelivered(1472)),
  },
  {
    id: "icmp-ttl",
    name: "ICMP time exceeded, as traceroute sees it",
    build: () => error(ROUTER, 11, 0, NO_MORE, undelivered(32, 1)),
  },
  {
    id: "icmp-redirect",
    name: "ICMP redirect for a host",
    build: () => error(ROUTER, 5, 1, ip4b("198.51.100.2"), undelivered(32)),
  },
  {
    id: "icmp-timestamp",
    name: "ICMP timestamp request",
    // Milliseconds since midnight; the other side fills in the last two.
    build: () =>
      ipFrame(
        CLIENT,
        ROUTER,
        1,
        icmp4(13, 0, hex("0ABC 0001"), cat(u32(56_000_000), u32(0), u32(0))),
      ),
  },
];
