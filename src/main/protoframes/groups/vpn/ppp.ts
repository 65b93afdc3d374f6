import {
  ascii,
  type Bytes,
  CLIENT,
  cat,
  echoRequest,
  eth,
  hex,
  IP,
  ip4,
  ip4b,
  ipFrame,
  layout,
  MAC,
  measured,
  pad60,
  SERVER,
  type Template,
  u16,
  u32,
  udpBody,
} from "../../prim.ts";

/** An empty name, by which any service will do, and a number to know the answer by. */
const ANY_SERVICE = hex("0101 0000  0103 0004 4B560001");

const discovery = (code: number, tags: Bytes): Buffer =>
  pad60(cat(eth(MAC.bcast, MAC.client, 0x8863), [0x11, code], u16(0), u16(tags.length), tags));

const SESSION = 0x0011;
const LCP = 0xc021;
const IPCP = 0x8021;
const IPV4 = 0x0021;

/** A PPP packet from the client to its access concentrator. */
const session = (protocol: number, payload: Bytes): Buffer =>
  pad60(
    cat(
      eth(MAC.router, MAC.client, 0x8864),
      [0x11, 0],
      u16(SESSION),
      u16(2 + payload.length),
      u16(protocol),
      payload,
    ),
  );

const CONFIGURE_REQUEST = 1;
const ECHO_REQUEST = 9;
const MAGIC = u32(0x4b56c0de);

const control = (code: number, body: Bytes): Buffer =>
  measured((length) => cat([code, 1], u16(length), body));

/** It takes packets of up to 1492 bytes, which is what PPPoE leaves of an Ethernet frame. */
const LINK_OPTIONS = cat(hex("01 04 05D4  05 06"), MAGIC);

/** An attribute that the other side must know. */
const attribute = (type: number, value: Bytes): Buffer =>
  cat(u16(0x8000 | (6 + value.length)), u16(0), u16(type), value);

const l2tpStart = (): Buffer =>
  cat(
    // No session: a control message.
    u32(0),
    measured((length) =>
      layout({
        flagsAndVersion: u16(0xc803),
        length: u16(length),
        connection: u32(0),
        sent: u16(0),
        received: u16(0),
        message: attribute(0, u16(1)),
        host: attribute(7, ascii("generator")),
        router: attribute(60, ip4b(IP.client)),
        ownConnection: attribute(61, u32(1)),
        // Ethernet and Ethernet VLAN.
        carries: attribute(62, cat(u16(5), u16(4))),
      }),
    ),
  );

/** A session's number and cookie, and then a frame of the network that is carried. */
const l2tpData = (): Buffer =>
  cat(u32(1), u32(0x4b56c0de), eth(MAC.server, MAC.client, 0x88b5), udpBody(46));

const L2TP = 115;

export const PPP: readonly Template[] = [
  { id: "pppoe-padi", name: "PPPoE discovery (PADI)", build: () => discovery(0x09, ANY_SERVICE) },
  {
    id: "ppp-lcp",
    name: "PPPoE + LCP configure request",
    build: () => session(LCP, control(CONFIGURE_REQUEST, LINK_OPTIONS)),
  },
  {
    id: "ppp-echo",
    name: "PPPoE + LCP echo request",
    build: () => session(LCP, control(ECHO_REQUEST, MAGIC)),
  },
  {
    id: "ppp-ipcp",
    name: "PPPoE + IPCP configure request",
    // It has no address yet, and asks for one.
    build: () => session(IPCP, control(CONFIGURE_REQUEST, cat([3, 6], ip4b(IP.any)))),
  },
  {
    id: "ppp-ip",
    name: "PPPoE + IPv4 + ICMP echo request",
    build: () => session(IPV4, ip4(IP.client, IP.server, 1, echoRequest(0x0abc))),
  },
  {
    id: "l2tp-start",
    name: "L2TPv3 start of a control connection",
    build: () => ipFrame(CLIENT, SERVER, L2TP, l2tpStart()),
  },
  {
    id: "l2tp-data",
    name: "L2TPv3 session with an Ethernet frame",
    build: () => ipFrame(CLIENT, SERVER, L2TP, l2tpData()),
  },
];
