import { conversation, SYNACK_OPTS, type Template, udpBody } from "../../prim.ts";

const PORT = 80;

export const TCP: readonly Template[] = [
  {
    id: "tcp-synack",
    name: "TCP SYN-ACK",
    build: () => conversation(49160, PORT).seg(false, "SA", [], SYNACK_OPTS),
  },
  { id: "tcp-ack", name: "TCP ACK", build: () => conversation(49161, PORT).seg(true, "A") },
  {
    id: "tcp-data",
    name: "TCP segment with 1460 bytes of data",
    build: () => conversation(49162, 9).seg(true, "A", udpBody(1460)),
  },
  { id: "tcp-fin", name: "TCP FIN", build: () => conversation(49163, PORT).seg(true, "FA") },
  { id: "tcp-rst", name: "TCP reset", build: () => conversation(49164, PORT).seg(false, "RA") },
];
