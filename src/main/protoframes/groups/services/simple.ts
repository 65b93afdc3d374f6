import {
  ascii,
  CLIENT,
  NOW,
  overTcp,
  overUdp,
  SERVER,
  SINCE_1900,
  type Template,
  u32,
  udpFrame,
} from "../../prim.ts";

/** A datagram to this port was all it took to ask. */
const answer = (port: number, payload: Buffer): Buffer =>
  udpFrame(SERVER, CLIENT, port, 49152, payload);

/** The printable characters, as many as a line holds. */
const CHARACTERS = Array.from({ length: 72 }, (_, i) => String.fromCharCode(0x20 + i)).join("");

export const SIMPLE_SERVICES: readonly Template[] = [
  { id: "echo", name: "Echo", build: () => overUdp(7, ascii("Prepared frames")) },
  { id: "discard", name: "Discard", build: () => overUdp(9, ascii("Prepared frames")) },
  {
    id: "daytime",
    name: "Daytime answer",
    build: () => answer(13, ascii("Thu Sep  4 15:33:20 2025\r\n")),
  },
  {
    id: "chargen",
    name: "Chargen answer",
    build: () => answer(19, ascii(`${CHARACTERS}\r\n`)),
  },
  { id: "time", name: "Time answer", build: () => answer(37, u32(NOW + SINCE_1900)) },
  { id: "whois", name: "WHOIS query", build: () => overTcp(43, ascii("example.com\r\n")) },
];
