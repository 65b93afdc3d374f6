import {
  advertisement,
  CLIENT_LINK,
  CLIENT6,
  cat,
  hex,
  ip6b,
  layout,
  listeners,
  MAC,
  onLink,
  ROUTER_LINK,
  SERVER6,
  solicitation,
  type Template,
  u16,
  u32,
  V6,
} from "../../prim.ts";

const ALL_NODES = listeners("ff02::1");
const ALL_ROUTERS = listeners("ff02::2");

const DAY = 86400;

const linkAddress = (mac: Buffer): Buffer => cat([1, 1], mac);

/** The network's own addresses: on the link, and free to be taken. */
const PREFIX = layout({
  type: 3,
  length: 4,
  bits: 64,
  flags: 0xc0,
  valid: u32(30 * DAY),
  preferred: u32(7 * DAY),
  reserved: u32(0),
  prefix: ip6b("2001:db8:51::"),
});

const NAME_SERVER = layout({
  type: 25,
  length: 3,
  reserved: u16(0),
  lifetime: u32(1800),
  address: ip6b(V6.server),
});

const MTU = cat(hex("05 01 0000"), u32(1500));

const routerAdvertisement = (): Buffer =>
  layout({
    hopLimit: 64,
    flags: 0,
    lifetime: u16(1800),
    reachable: u32(0),
    retransmit: u32(0),
    options: cat(linkAddress(MAC.router), MTU, PREFIX, NAME_SERVER),
  });

export const NDP: readonly Template[] = [
  {
    id: "ndp-rs",
    name: "Router solicitation",
    build: () => onLink(CLIENT_LINK, ALL_ROUTERS, 133, cat(u32(0), linkAddress(MAC.client))),
  },
  {
    id: "ndp-ra",
    name: "Router advertisement",
    build: () => onLink(ROUTER_LINK, ALL_NODES, 134, routerAdvertisement()),
  },
  { id: "ndp-ns", name: "Neighbor solicitation", build: () => solicitation(CLIENT6) },
  { id: "ndp-na", name: "Neighbor advertisement", build: () => advertisement(SERVER6, CLIENT6) },
];
