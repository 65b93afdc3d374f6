import {
  type Bytes,
  cat,
  eth,
  hex,
  IP,
  ip4,
  listeners,
  llcFrame,
  MAC,
  type Template,
  udp,
  udpBody,
} from "../../prim.ts";

/** No protocol at all. */
const plain = (dst: Bytes, length: number): Buffer =>
  cat(eth(dst, MAC.client, 0x88b5), udpBody(length));

const datagram = (): Buffer =>
  ip4(IP.client, IP.server, 17, udp(IP.client, IP.server, 49152, 9, udpBody(18)));

export const ETHERNET: readonly Template[] = [
  { id: "eth-broadcast", name: "Ethernet broadcast", build: () => plain(MAC.bcast, 46) },
  {
    id: "eth-multicast",
    name: "Ethernet multicast",
    build: () => plain(listeners("233.252.0.1").mac, 46),
  },
  {
    id: "eth-longest",
    name: "Longest Ethernet frame, 1518 bytes on the wire",
    build: () => plain(MAC.server, 1500),
  },
  {
    id: "eth-snap",
    name: "IEEE 802.3 + LLC/SNAP + IPv4",
    build: () => llcFrame(MAC.server, hex("AA AA 03 000000 0800"), datagram()),
  },
];
