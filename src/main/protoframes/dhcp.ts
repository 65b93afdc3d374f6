import { type Bytes, cat, hex, u16, u32 } from "./bytes.ts";
import { CLIENT, ROUTER, udpFrame } from "./hosts.ts";
import { IP, ip4b, MAC } from "./plan.ts";

/** One number for the whole lease. */
const TRANSACTION = 0x3903f326;
const COOKIE = hex("63 82 53 63");

/** The messages that the builders know: offer and acknowledgement look alike. */
export const DHCP = { discover: 1, offer: 2, request: 3 };

export const bootp = (
  kind: number,
  ciaddr: string,
  yiaddr: string,
  flags: number,
  options: Bytes,
): Buffer =>
  cat(
    [kind === DHCP.offer ? 2 : 1, 1, 6, 0],
    u32(TRANSACTION),
    u16(0),
    u16(flags),
    ip4b(ciaddr),
    ip4b(yiaddr),
    ip4b(IP.any),
    ip4b(IP.any),
    MAC.client,
    // The rest of the address field, and room for a server's name and a boot file.
    Buffer.alloc(10 + 64 + 128),
    COOKIE,
    options,
  );

/** Nobody knows the client's address yet: both sides send to everybody. */
export function dhcpFrame(fromClient: boolean, message: Bytes): Buffer {
  const everybody = { mac: MAC.bcast, ip: IP.bcast };
  return fromClient
    ? udpFrame({ ...CLIENT, ip: IP.any }, everybody, 68, 67, message)
    : udpFrame(ROUTER, everybody, 67, 68, message);
}

/** Answers are to go to everybody too. */
export const BROADCAST = 0x8000;
export const END = hex("FF");

export const asked = (kind: number, options: Buffer): Buffer =>
  dhcpFrame(true, bootp(kind, IP.any, IP.any, BROADCAST, cat(options, END)));

/** The client looks for a server, and wants the mask, the router, the domain and the name server. */
export const discover = (): Buffer => asked(DHCP.discover, hex("35 01 01  37 04 01 03 0F 06"));
