import { wording } from "../../../core/shared/wording.ts";
import { type Host, SERVER, SERVER6, udpFrame } from "../hosts.ts";
import { MAC, V6 } from "../plan.ts";
import { type SetPlan, US } from "../set.ts";
import { udpBody } from "../template.ts";
import { wrapFrame } from "../tunnels.ts";

const datagram = (from: string, to: Host): Buffer =>
  udpFrame({ mac: MAC.router, ip: from }, to, 49152, 9, udpBody(64));

const INNER = datagram("10.0.0.1", { ...SERVER, ip: "10.0.0.2" });
const INNER6 = datagram(V6.client, SERVER6);

export const TUNNELS: SetPlan = {
  id: "tunnels",
  name: wording("Tunnels the device terminates"),
  why: wording(
    "one and the same datagram in VXLAN, GRE, ERSPAN type II and III and IP in IP, and an IPv6 one in IPv4 - what tunnel termination has to strip, and what a decoder has to read through",
  ),
  gaps: Array<number>(6).fill(50 * US),
  build: () =>
    [
      wrapFrame("vxlan", INNER),
      wrapFrame("gre", INNER),
      wrapFrame("erspan2", INNER),
      wrapFrame("erspan3", INNER),
      wrapFrame("ipip", INNER),
      wrapFrame("ipip", INNER6),
    ].filter((frame) => frame !== null),
};
