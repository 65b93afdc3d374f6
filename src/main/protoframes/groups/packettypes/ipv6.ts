import {
  type Bytes,
  CLIENT6,
  cat,
  hex,
  ip6b,
  ipFrame,
  layout,
  listeners,
  SERVER6,
  type Template,
  type TemplateFrame,
  u16,
  u32,
  udp,
  udpBody,
  udpFrame,
  V6,
} from "../../prim.ts";

const UDP = 17;
const EVERY_HOP = 0;
const ROUTING = 43;
const FRAGMENT = 44;
const DESTINATION = 60;

const datagram = (length: number): Buffer => udp(V6.client, V6.server, 49152, 9, udpBody(length));

const extended = (header: number, ...parts: readonly Bytes[]): Buffer =>
  ipFrame(CLIENT6, SERVER6, header, cat(...parts));

/** Options that only fill the header up. */
const PADDING = hex("01 04 00000000");

/** The last of two routers on the way is behind the packet, which now goes to its destination. */
const SEGMENTS = layout({
  next: UDP,
  length: 4,
  segmentRouting: 4,
  left: 0,
  last: 1,
  flags: 0,
  tag: u16(0),
  destination: ip6b(V6.server),
  router: ip6b(V6.router),
});

const PIECE = 1448;

/** A datagram of 2000 bytes. */
function fragments(): TemplateFrame[] {
  const whole = datagram(1992);
  return [0, PIECE].map((offset) => {
    const piece = whole.subarray(offset, offset + PIECE);
    const more = offset + PIECE < whole.length ? 1 : 0;
    const header = cat([UDP, 0], u16(offset | more), u32(0x4b560010));
    return { data: extended(FRAGMENT, header, piece), preamble: 0 };
  });
}

export const IPV6: readonly Template[] = [
  {
    id: "ip6-multicast",
    name: "IPv6 multicast + UDP",
    build: () => udpFrame(CLIENT6, listeners("ff0e::4b56"), 49152, 9, udpBody(18)),
  },
  {
    id: "ip6-hop-by-hop",
    name: "IPv6 with hop-by-hop options + UDP",
    build: () => extended(EVERY_HOP, [UDP, 0], PADDING, datagram(18)),
  },
  {
    id: "ip6-destination",
    name: "IPv6 with destination options + UDP",
    build: () => extended(DESTINATION, [UDP, 0], PADDING, datagram(18)),
  },
  {
    id: "ip6-segments",
    name: "IPv6 with segment routing header + UDP",
    build: () => extended(ROUTING, SEGMENTS, datagram(18)),
  },
  { id: "ip6-fragments", name: "IPv6 datagram in two fragments", build: fragments },
];
