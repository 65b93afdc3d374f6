import { ascii, cat, u8, u16 } from "./bytes.ts";
import { CLIENT, type Host, SERVER, udpFrame } from "./hosts.ts";
import { HOST, IP } from "./plan.ts";

/** The server's name as questions carry it. */
export const QNAME = cat(
  ...HOST.split(".").map((label) => cat(u8(label.length), ascii(label))),
  u8(0),
);

export const dnsQuery = (id: number, type: number): Buffer =>
  cat(...[id, 0x0100, 1, 0, 0, 0].map(u16), QNAME, u16(type), u16(1));

/** The name server, on the way to which the server's MAC address stands. */
export const NAMES: Host = { ...SERVER, ip: IP.dns };

/** The client asks for the server's IPv4 address. */
export const addressQuery = (): Buffer => udpFrame(CLIENT, NAMES, 53124, 53, dnsQuery(0x2a1b, 1));
