import {
  ascii,
  type Bytes,
  cat,
  counted,
  echoRequest,
  eth,
  FAR,
  gre,
  hex,
  icmp6,
  inErspan3,
  inGeneve,
  ip4,
  ip6,
  ipFrame,
  layout,
  MAC,
  measured,
  NEAR,
  overUdp,
  pingBody,
  SERVER,
  START,
  type Template,
  u16,
  u32,
  V6,
} from "../../prim.ts";

const pingFrame = (): Buffer => ipFrame(NEAR, FAR, 1, echoRequest(0x0100));
const pingPacket = (): Buffer => ip4(NEAR.ip, FAR.ip, 1, echoRequest(0x0100));

function ping6(): Buffer {
  const message = icmp6(V6.client, V6.server, 128, 0, cat(u16(0x0100), u16(1), pingBody(32, 1)));
  return ip6(V6.client, V6.server, 58, message);
}

/** A label with 64 hops to go; the last of a stack says so. */
const label = (value: number, last: boolean): Buffer =>
  u32(value * 0x1000 + (last ? 0x100 : 0) + 64);

/** The enterprise set aside for documentation. */
const VENDOR = u32(32473);

/** An access point of one radio looks for its controller. */
function capwap(): Buffer {
  const element = (type: number, ...value: readonly Bytes[]): Buffer =>
    cat(u16(type), counted(2, ...value));
  const named = (type: number, text: string): Buffer => cat(u16(type), counted(2, ascii(text)));
  const elements = layout({
    discovery: element(20, [0]),
    board: element(38, VENDOR, named(0, "AP-1"), named(1, "GEN000001")),
    // The radios that it may have and has, and one kind of encryption for 802.11.
    description: element(
      39,
      [1, 1, 1],
      hex("01 0000"),
      ...["1.0", "1.0", "1.0"].map((version, part) => cat(VENDOR, named(part, version))),
    ),
    tunnelMode: element(41, [0x02]),
    macType: element(44, [0]),
    radio: element(1048, [1], u32(0x0d)),
  });
  // An 802.11 header without options, and then a discovery request with its number.
  return cat(
    hex("00 100200 0000 0000"),
    u32(1),
    [0],
    measured((length) => cat(u16(length), [0], elements)),
  );
}

export const OVERLAYS: readonly Template[] = [
  {
    id: "gre",
    name: "GRE with key + IPv4",
    build: () => ipFrame(START, SERVER, 47, gre(0x0800, pingPacket(), { key: 200 })),
  },
  { id: "geneve", name: "Geneve", build: () => inGeneve(pingFrame()) },
  { id: "erspan3", name: "GRE / ERSPAN type III", build: () => inErspan3(pingFrame()) },
  { id: "6in4", name: "IPv6 in IPv4 (6in4)", build: () => ipFrame(START, SERVER, 41, ping6()) },
  {
    id: "mpls",
    name: "MPLS with two labels + IPv4",
    build: () =>
      cat(
        eth(MAC.server, MAC.router, 0x8847),
        label(16001, false),
        label(24001, true),
        pingPacket(),
      ),
  },
  {
    id: "capwap",
    name: "CAPWAP discovery request",
    build: () => overUdp(5246, capwap()),
  },
];
