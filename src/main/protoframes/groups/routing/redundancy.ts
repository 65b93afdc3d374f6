import {
  ascii,
  cat,
  type Host,
  hex,
  ip4b,
  ip6b,
  ipFrame,
  layout,
  listeners,
  pseudoSum,
  ROUTER,
  ROUTER_LINK,
  summed,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const GROUP = 1;
/** The gateway that the routers of a group are together. */
const SHARED = "198.51.100.254";
const SHARED6 = "fe80::4b:56ff:fe00:fd";

/** A router that speaks for the shared gateway does so from its MAC address. */
const speaking = (router: Host, mac: string): Host => ({ ...router, mac: hex(mac) });

const vrrp2 = (): Buffer =>
  summed(
    layout({
      versionAndType: 0x21,
      group: GROUP,
      priority: 100,
      addresses: 1,
      authentication: 0,
      seconds: 1,
      checksum: u16(0),
      address: ip4b(SHARED),
      password: Buffer.alloc(8),
    }),
    6,
  );

/** Intervals are in hundredths of a second, and the IP header's addresses count for the sum. */
const vrrp3 = (from: Host, to: Host, address: Buffer): Buffer =>
  summed(
    layout({
      versionAndType: 0x31,
      group: GROUP,
      priority: 100,
      addresses: 1,
      interval: u16(100),
      checksum: u16(0),
      address,
    }),
    6,
    pseudoSum(from.ip, to.ip, 112, 8 + address.length),
  );

/** The active router's hello, every three seconds. */
const hsrp = (): Buffer =>
  layout({
    version: 0,
    hello: 0,
    active: 16,
    interval: 3,
    hold: 10,
    priority: 100,
    group: GROUP,
    reserved: 0,
    password: ascii("cisco\0\0\0"),
    address: ip4b(SHARED),
  });

const hsrp2 = (): Buffer =>
  layout({
    state: 1,
    length: 40,
    version: 2,
    hello: 0,
    active: 6,
    ipVersion: 4,
    group: u16(GROUP),
    router: ROUTER.mac,
    priority: u32(100),
    interval: u32(3000),
    hold: u32(10000),
    address: cat(ip4b(SHARED), Buffer.alloc(12)),
  });

const glbp = (): Buffer =>
  layout({
    version: 1,
    reserved: 0,
    group: u16(GROUP),
    reserved2: u16(0),
    router: ROUTER.mac,
    hello: 1,
    length: 28,
    reserved3: 0,
    active: 0x20,
    reserved4: 0,
    priority: 100,
    reserved5: u16(0),
    interval: u32(3000),
    hold: u32(10000),
    redirect: u16(600),
    timeout: u16(14400),
    reserved6: u16(0),
    addressType: 1,
    addressLength: 4,
    address: ip4b(SHARED),
  });

const VRRP = listeners("224.0.0.18");
const VRRP6 = listeners("ff02::12");
const ON_LINK = { ttl: 255 };

export const REDUNDANCY: readonly Template[] = [
  {
    id: "vrrp2",
    name: "VRRPv2 advertisement",
    build: () => ipFrame(speaking(ROUTER, "00005E000101"), VRRP, 112, vrrp2(), ON_LINK),
  },
  {
    id: "vrrp3",
    name: "VRRPv3 advertisement (IPv4)",
    build: () => {
      const from = speaking(ROUTER, "00005E000101");
      return ipFrame(from, VRRP, 112, vrrp3(from, VRRP, ip4b(SHARED)), ON_LINK);
    },
  },
  {
    id: "vrrp3-v6",
    name: "VRRPv3 advertisement (IPv6)",
    build: () => {
      const from = speaking(ROUTER_LINK, "00005E000201");
      return ipFrame(from, VRRP6, 112, vrrp3(from, VRRP6, ip6b(SHARED6)), ON_LINK);
    },
  },
  {
    id: "hsrp",
    name: "HSRP hello",
    build: () =>
      udpFrame(speaking(ROUTER, "00000C07AC01"), listeners("224.0.0.2"), 1985, 1985, hsrp(), {
        ttl: 1,
      }),
  },
  {
    id: "hsrp2",
    name: "HSRP version 2 hello",
    build: () =>
      udpFrame(
        speaking(ROUTER, "00000C9FF001"),
        listeners("224.0.0.102"),
        1985,
        1985,
        hsrp2(),
        ON_LINK,
      ),
  },
  {
    id: "glbp",
    name: "GLBP hello",
    build: () => udpFrame(ROUTER, listeners("224.0.0.102"), 3222, 3222, glbp(), ON_LINK),
  },
];
