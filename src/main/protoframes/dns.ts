import { ascii, cat, counted, hex, u8, u16, u32 } from "./bytes.ts";
import { CLIENT, type Host, SERVER, udpFrame } from "./hosts.ts";
import { HOST, IP, ip4b } from "./plan.ts";

/** A name as questions carry it. */
const dnsName = (name: string): Buffer =>
  cat(...name.split(".").map((label) => counted(1, ascii(label))), u8(0));

export const QNAME = dnsName(HOST);

/** A question for one kind of record. */
export const question = (id: number, flags: number, name: string, type: number): Buffer =>
  cat(...[id, flags, 1, 0, 0, 0].map(u16), dnsName(name), u16(type), u16(1));

export const dnsQuery = (id: number, type: number): Buffer => question(id, 0x0100, HOST, type);

/** The name server, on the way to which the server's MAC address stands. */
export const NAMES: Host = { ...SERVER, ip: IP.dns };

/** The client asks for the server's IPv4 address. */
export const addressQuery = (): Buffer => udpFrame(CLIENT, NAMES, 53124, 53, dnsQuery(0x2a1b, 1));

/** The name server's answer repeats the question, and points back to its name. */
export const addressAnswer = (): Buffer =>
  udpFrame(
    NAMES,
    CLIENT,
    53,
    53124,
    cat(
      ...[0x2a1b, 0x8180, 1, 1, 0, 0].map(u16),
      QNAME,
      hex("0001 0001 C00C 0001 0001"),
      u32(60),
      u16(4),
      ip4b(IP.server),
    ),
  );
