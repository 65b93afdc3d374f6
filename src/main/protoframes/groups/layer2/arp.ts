import { arpFrame, cat, eth, hex, IP, ip4b, MAC, pad60, type Template, u16 } from "../../prim.ts";

const REQUEST = 1;
const REPLY = 2;
const REVERSE_REQUEST = 3;
const UNKNOWN = Buffer.alloc(6);

export const ARP: readonly Template[] = [
  {
    id: "arp-reply",
    name: "ARP reply",
    build: () => arpFrame(REPLY, MAC.router, IP.router, MAC.client, IP.client, MAC.client),
  },
  {
    id: "arp-gratuitous",
    name: "Gratuitous ARP",
    build: () => arpFrame(REQUEST, MAC.client, IP.client, UNKNOWN, IP.client, MAC.bcast),
  },
  {
    id: "arp-probe",
    name: "ARP probe for a duplicate address",
    build: () => arpFrame(REQUEST, MAC.client, IP.any, UNKNOWN, IP.client, MAC.bcast),
  },
  {
    id: "rarp",
    name: "RARP request",
    // Virtual machines announce themselves with it where they have moved to.
    build: () =>
      pad60(
        cat(
          eth(MAC.bcast, MAC.client, 0x8035),
          hex("0001 0800 06 04"),
          u16(REVERSE_REQUEST),
          ...[MAC.client, ip4b(IP.any), MAC.client, ip4b(IP.any)],
        ),
      ),
  },
];
