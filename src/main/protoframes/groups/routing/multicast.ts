import {
  type Bytes,
  CLIENT,
  CLIENT_LINK,
  cat,
  type Host,
  hex,
  icmp6,
  ip4,
  ip4b,
  ip6b,
  ipFrame,
  layout,
  listeners,
  ROUTER,
  ROUTER_LINK,
  SERVER,
  summed,
  type Template,
  u16,
  u32,
  udp,
} from "../../prim.ts";

/** A group of the range set aside for documentation. */
const GROUP = "233.252.0.1";
const GROUP6 = "ff3e::8000:1";

const ALL_HOSTS = listeners("224.0.0.1");
const ALL_ROUTERS = listeners("224.0.0.2");
const ALL_PIM = listeners("224.0.0.13");

/** Routers are to look at the packet even where it isn't for them. */
const ROUTER_ALERT = { ttl: 1, options: hex("94 04 0000") };
const ROUTER_ALERT6 = hex("3A 00 05 02 0000 01 00");

/** Times are in tenths of a second. */
const igmp = (from: Host, to: Host, type: number, time: number, body: Bytes): Buffer =>
  ipFrame(from, to, 2, summed(cat([type, time], u16(0), body), 2), ROUTER_ALERT);

const mld = (from: Host, to: Host, type: number, body: Bytes): Buffer =>
  ipFrame(from, to, 0, cat(ROUTER_ALERT6, icmp6(from.ip, to.ip, type, 0, body)), { ttl: 1 });

/** It takes the group from every source, from now on. */
const JOINS = 4;

const pim = (type: number, body: Bytes): Buffer => summed(cat([0x20 | type, 0], u16(0), body), 2);

const pimFrame = (type: number, body: Bytes): Buffer =>
  ipFrame(ROUTER, ALL_PIM, 103, pim(type, body), { ttl: 1 });

/** It holds for 105 seconds, and may become the designated router. */
const HELLO = cat(hex("0001 0002 0069  0013 0004 00000001  0014 0004"), u32(0x4b565f01));

/** It asks the neighbour for one group from everywhere, by way of the rendezvous point. */
const join = (): Buffer =>
  layout({
    neighbour: cat([1, 0], ip4b("198.51.100.2")),
    reserved: 0,
    groups: 1,
    hold: u16(210),
    group: cat(hex("01 00 00 20"), ip4b(GROUP)),
    joined: u16(1),
    pruned: u16(0),
    rendezvous: cat(hex("01 00 07 20"), ip4b(SERVER.ip)),
  });

/** The first router hands a stream's packet to the rendezvous point, which alone knows who listens. */
function register(): Buffer {
  const packet = ip4(CLIENT.ip, GROUP, 17, udp(CLIENT.ip, GROUP, 5004, 5004, Buffer.alloc(32)));
  return ipFrame(ROUTER, SERVER, 103, cat(pim(1, u32(0)), packet));
}

export const MULTICAST: readonly Template[] = [
  {
    id: "igmp-query",
    name: "IGMPv2 general query",
    build: () => igmp(ROUTER, ALL_HOSTS, 0x11, 100, u32(0)),
  },
  {
    id: "igmp-report",
    name: "IGMPv2 membership report",
    build: () => igmp(CLIENT, listeners(GROUP), 0x16, 0, ip4b(GROUP)),
  },
  {
    id: "igmp-leave",
    name: "IGMPv2 leave group",
    build: () => igmp(CLIENT, ALL_ROUTERS, 0x17, 0, ip4b(GROUP)),
  },
  {
    id: "igmp3-report",
    name: "IGMPv3 membership report",
    build: () =>
      igmp(
        CLIENT,
        listeners("224.0.0.22"),
        0x22,
        0,
        cat(u16(0), u16(1), [JOINS, 0], u16(0), ip4b(GROUP)),
      ),
  },
  {
    id: "mld-query",
    name: "MLD general query",
    build: () => mld(ROUTER_LINK, listeners("ff02::1"), 130, cat(u16(10_000), u16(0), ip6b("::"))),
  },
  {
    id: "mld2-report",
    name: "MLDv2 listener report",
    build: () =>
      mld(
        CLIENT_LINK,
        listeners("ff02::16"),
        143,
        cat(u16(0), u16(1), [JOINS, 0], u16(0), ip6b(GROUP6)),
      ),
  },
  { id: "pim-hello", name: "PIM hello", build: () => pimFrame(0, HELLO) },
  { id: "pim-join", name: "PIM join", build: () => pimFrame(3, join()) },
  { id: "pim-register", name: "PIM register", build: register },
];
