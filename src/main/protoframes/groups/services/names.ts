import {
  addressAnswer,
  ascii,
  CLIENT,
  listeners,
  MAC,
  question,
  type Template,
  udpFrame,
} from "../../prim.ts";

const HOST_ADDRESS = 1;
const POINTER = 12;
const NETBIOS = 0x20;

/** A name of NetBIOS: sixteen characters, each as two letters for its halves. */
function netbiosName(name: string): string {
  const letter = (half: number) => String.fromCharCode(0x41 + half);
  return [...ascii(name.padEnd(15))]
    .concat(0)
    .map((byte) => letter(byte >> 4) + letter(byte & 0xf))
    .join("");
}

export const NAMES: readonly Template[] = [
  { id: "dns-answer", name: "DNS answer", build: addressAnswer },
  {
    id: "mdns",
    name: "mDNS query for web servers",
    build: () =>
      udpFrame(
        CLIENT,
        listeners("224.0.0.251"),
        5353,
        5353,
        question(0, 0, "_http._tcp.local", POINTER),
        { ttl: 255 },
      ),
  },
  {
    id: "llmnr",
    name: "LLMNR query",
    build: () =>
      udpFrame(
        CLIENT,
        listeners("224.0.0.252"),
        49152,
        5355,
        question(0x4b56, 0, "printer", HOST_ADDRESS),
        { ttl: 1 },
      ),
  },
  {
    id: "nbns",
    name: "NetBIOS name query",
    build: () =>
      udpFrame(
        CLIENT,
        { mac: MAC.bcast, ip: "198.51.100.255" },
        137,
        137,
        question(0x4b56, 0x0110, netbiosName("PRINTER"), NETBIOS),
      ),
  },
];
