import { CLIENT, type Host, ipFrame, SERVER, udpFrame } from "../hosts.ts";
import { ip4 } from "../layers.ts";
import { echoRequest } from "../ping.ts";
import { type Template, udpBody } from "../template.ts";
import { inErspan2, inVxlan, START } from "../tunnels.ts";

/** The hosts inside a tunnel have private addresses. */
const NEAR: Host = { ...CLIENT, ip: "10.0.0.1" };
const FAR: Host = { ...SERVER, ip: "10.0.0.2" };

const GROUP = "Tunnels";

export const TUNNELS: readonly Template[] = [
  {
    id: "vxlan",
    name: "VXLAN (IPv4/UDP 4789, inner Ethernet/IPv4/UDP)",
    group: GROUP,
    build: () => inVxlan(udpFrame(NEAR, FAR, 49152, 9, udpBody(18))),
  },
  {
    id: "erspan2",
    name: "GRE / ERSPAN type II",
    group: GROUP,
    build: () => inErspan2(ipFrame(NEAR, FAR, 1, echoRequest(0x0100))),
  },
  {
    id: "ipip",
    name: "IP in IP",
    group: GROUP,
    build: () => {
      const inner = ip4(NEAR.ip, FAR.ip, 1, echoRequest(0x1234), { id: 0x7101 });
      return ipFrame(START, SERVER, 4, inner);
    },
  },
];
