import { ipFrame, SERVER, udpFrame } from "../hosts.ts";
import { ip4 } from "../layers.ts";
import { echoRequest } from "../ping.ts";
import { type Template, udpBody } from "../template.ts";
import { FAR, inErspan2, inVxlan, NEAR, START } from "../tunnels.ts";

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
