import { ascii, cat, overTcp, overUdp, type Template, u16 } from "../../prim.ts";

const ZERO = "\0";

/** The server is to tell the file's size, and to send blocks that fill a frame. */
const readRequest = (): Buffer =>
  cat(u16(1), ascii(["boot.img", "octet", "tsize", "0", "blksize", "1468", ""].join(ZERO)));

/** A port of its own: the whole transfer is known by it. */
const CLIENT_PORT = 49169;

export const FILES_AND_PRINTING: readonly Template[] = [
  { id: "tftp", name: "TFTP read request", build: () => overUdp(69, readRequest(), CLIENT_PORT) },
  { id: "lpd", name: "LPD print job", build: () => overTcp(515, ascii("\x02queue\n")) },
  {
    id: "rawprint",
    name: "Raw printing, status request (port 9100)",
    build: () => overTcp(9100, ascii("\x1b%-12345X@PJL INFO STATUS\r\n")),
  },
];
