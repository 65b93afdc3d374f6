import {
  CLIENT,
  type Host,
  hex,
  IP,
  ipFrame,
  listeners,
  MAC,
  pieces,
  SERVER,
  type Template,
  type TemplateFrame,
  udp,
  udpBody,
  udpFrame,
} from "../../prim.ts";

const discarded = (to: Host): Buffer => udpFrame(CLIENT, to, 49152, 9, udpBody(18));

/** It has the routers on the way write down their addresses, of which it has room for three. */
const RECORD_ROUTE = hex("07 0F 04 00000000 00000000 00000000 00");

/** A datagram of 2000 bytes. */
function fragments(): TemplateFrame[] {
  const datagram = udp(CLIENT.ip, SERVER.ip, 49152, 9, udpBody(1972));
  return pieces(CLIENT, SERVER, 0xf010, 17, datagram, [0, 1480]).map((data) => ({
    data,
    preamble: 0,
  }));
}

export const IPV4: readonly Template[] = [
  {
    id: "ip4-broadcast",
    name: "IPv4 broadcast + UDP",
    build: () => discarded({ mac: MAC.bcast, ip: IP.bcast }),
  },
  {
    id: "ip4-multicast",
    name: "IPv4 multicast + UDP",
    build: () => discarded(listeners("233.252.0.1")),
  },
  {
    id: "ip4-options",
    name: "IPv4 with record route option + UDP",
    build: () =>
      ipFrame(CLIENT, SERVER, 17, udp(CLIENT.ip, SERVER.ip, 49152, 9, udpBody(18)), {
        options: RECORD_ROUTE,
      }),
  },
  { id: "ip4-fragments", name: "IPv4 datagram in two fragments", build: fragments },
];
