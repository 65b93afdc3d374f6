import {
  type Bytes,
  cat,
  type Host,
  hex,
  IP,
  ip4b,
  ip6b,
  ipFrame,
  layout,
  listeners,
  llcFrame,
  MAC,
  measured,
  pseudoSum,
  ROUTER,
  ROUTER_LINK,
  summed,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

/** Routers talk to their neighbours alone. */
const NEXT_HOP = { ttl: 1 };

const NETWORK = ip4b("203.0.113.0");
const MASK = ip4b("255.255.255.0");

const rip = (): Buffer =>
  layout({
    response: 2,
    version: 2,
    reserved: u16(0),
    family: u16(2),
    tag: u16(0),
    network: NETWORK,
    mask: MASK,
    nextHop: ip4b(IP.any),
    metric: u32(1),
  });

const ripng = (): Buffer =>
  layout({
    response: 2,
    version: 1,
    reserved: u16(0),
    network: ip6b("2001:db8:113::"),
    tag: u16(0),
    bits: 48,
    metric: 1,
  });

const ROUTER_ID = ip4b(IP.router);
const BACKBONE = u32(0);
const NONE = u32(0);

/** A router that has been heard by nobody so far. */
const ospf = (): Buffer =>
  summed(
    layout({
      version: 2,
      hello: 1,
      length: u16(44),
      router: ROUTER_ID,
      area: BACKBONE,
      checksum: u16(0),
      authentication: cat(u16(0), Buffer.alloc(8)),
      mask: MASK,
      interval: u16(10),
      options: 0x02,
      priority: 1,
      dead: u32(40),
      designated: NONE,
      backup: NONE,
    }),
    12,
  );

const ospf3 = (to: Host): Buffer =>
  summed(
    layout({
      version: 3,
      hello: 1,
      length: u16(36),
      router: ROUTER_ID,
      area: BACKBONE,
      checksum: u16(0),
      instance: 0,
      reserved: 0,
      interface: u32(1),
      priority: 1,
      options: hex("000013"),
      interval: u16(10),
      dead: u16(40),
      designated: NONE,
      backup: NONE,
    }),
    12,
    pseudoSum(ROUTER_LINK.ip, to.ip, 89, 36),
  );

const eigrp = (): Buffer =>
  summed(
    layout({
      version: 2,
      hello: 5,
      checksum: u16(0),
      flags: u32(0),
      sequence: u32(0),
      acknowledged: u32(0),
      router: u16(0),
      system: u16(100),
      // Bandwidth and delay count, and nothing else; neighbours wait for 15 seconds.
      parameters: cat(hex("0001 000C 01 00 01 00 00 00"), u16(15)),
      software: hex("0004 0008 0F 00 02 00"),
    }),
    2,
  );

const SYSTEM = hex("1980 5110 0001");

const entry = (type: number, value: Bytes): Buffer => cat([type, value.length], value);

const isis = (): Buffer =>
  measured((length) =>
    layout({
      protocol: 0x83,
      headerLength: 27,
      version: 1,
      idLength: 0,
      hello: 15,
      version2: 1,
      reserved: 0,
      areas: 0,
      level: 1,
      source: SYSTEM,
      hold: u16(30),
      length: u16(length),
      priority: 64,
      designated: cat(SYSTEM, [1]),
      area: entry(1, hex("03 49 0001")),
      protocols: entry(129, [0xcc]),
      address: entry(132, ROUTER_ID),
      neighbours: entry(6, MAC.client),
    }),
  );

const ALL_OSPF = listeners("224.0.0.5");
const ALL_OSPF6 = listeners("ff02::5");

export const INTERIOR: readonly Template[] = [
  {
    id: "rip",
    name: "RIPv2 response",
    build: () => udpFrame(ROUTER, listeners("224.0.0.9"), 520, 520, rip(), NEXT_HOP),
  },
  {
    id: "ripng",
    name: "RIPng response",
    build: () => udpFrame(ROUTER_LINK, listeners("ff02::9"), 521, 521, ripng(), { ttl: 255 }),
  },
  {
    id: "ospf",
    name: "OSPFv2 hello",
    build: () => ipFrame(ROUTER, ALL_OSPF, 89, ospf(), NEXT_HOP),
  },
  {
    id: "ospf3",
    name: "OSPFv3 hello",
    build: () => ipFrame(ROUTER_LINK, ALL_OSPF6, 89, ospf3(ALL_OSPF6), NEXT_HOP),
  },
  {
    id: "eigrp",
    name: "EIGRP hello",
    build: () => ipFrame(ROUTER, listeners("224.0.0.10"), 88, eigrp(), NEXT_HOP),
  },
  {
    id: "isis",
    name: "IS-IS hello of level 1",
    build: () => llcFrame(hex("01 80 C2 00 00 14"), hex("FE FE 03"), isis()),
  },
];
