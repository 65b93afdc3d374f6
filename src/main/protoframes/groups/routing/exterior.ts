import {
  type Bytes,
  CLIENT,
  cat,
  counted,
  hex,
  IP,
  ip4b,
  layout,
  listeners,
  overTcp,
  ROUTER,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const BGP_PORT = 179;
const MARKER = Buffer.alloc(16, 0xff);

const bgp = (type: number, body: Bytes): Buffer => cat(MARKER, u16(19 + body.length), [type], body);

/** The systems set aside for documentation. */
const OWN_SYSTEM = 64496;

const capability = (code: number, value: Bytes): Buffer => cat([code], counted(1, value));

const open = (): Buffer =>
  layout({
    version: 4,
    system: u16(OWN_SYSTEM),
    hold: u16(180),
    id: ip4b(IP.client),
    options: counted(
      1,
      [2],
      counted(
        1,
        // IPv4 unicast, refreshing routes, and system numbers of four bytes.
        capability(1, hex("0001 00 01")),
        capability(2, []),
        capability(65, u32(OWN_SYSTEM)),
      ),
    ),
  });

/** The client's network, learned inside, by way of the client. */
const update = (): Buffer =>
  layout({
    withdrawn: u16(0),
    attributes: counted(
      2,
      hex("40 01 01 00"),
      cat(hex("40 02 04 02 01"), u16(OWN_SYSTEM)),
      cat(hex("40 03 04"), ip4b(IP.client)),
    ),
    network: cat([24], ip4b(IP.client).subarray(0, 3)),
  });

const ldp = (): Buffer =>
  layout({
    version: u16(1),
    length: u16(30),
    router: ip4b(IP.router),
    labelSpace: u16(0),
    hello: u16(0x0100),
    helloLength: u16(20),
    id: u32(1),
    // Neighbours on the link, who hold for 15 seconds.
    parameters: hex("0400 0004 000F 0000"),
    address: cat(hex("0401 0004"), ip4b(IP.router)),
  });

/** A session that is up; times are in microseconds. */
const bfd = (): Buffer =>
  layout({
    version: 0x20,
    up: 0xc0,
    multiplier: 3,
    length: 24,
    mine: u32(1),
    yours: u32(2),
    sends: u32(300_000),
    receives: u32(300_000),
    echo: u32(0),
  });

export const EXTERIOR: readonly Template[] = [
  { id: "bgp-open", name: "BGP open", build: () => overTcp(BGP_PORT, bgp(1, open())) },
  {
    id: "bgp-update",
    name: "BGP update with one network",
    build: () => overTcp(BGP_PORT, bgp(2, update()), 49153),
  },
  {
    id: "bgp-keepalive",
    name: "BGP keepalive",
    build: () => overTcp(BGP_PORT, bgp(4, []), 49154),
  },
  {
    id: "ldp",
    name: "LDP hello",
    build: () => udpFrame(ROUTER, listeners("224.0.0.2"), 646, 646, ldp(), { ttl: 1 }),
  },
  {
    id: "bfd",
    name: "BFD control, session up",
    build: () => udpFrame(CLIENT, ROUTER, 49152, 3784, bfd(), { ttl: 255 }),
  },
];
