/** Whole frames between the hosts of the address plan. */

import { type Bytes, cat } from "./bytes.ts";
import { eth, type Ip4Options, ip4, ip6, pad60, udp } from "./layers.ts";
import { IP, ip4b, ip6b, MAC, V6 } from "./plan.ts";

export interface Host {
  readonly mac: Bytes;
  readonly ip: string;
}

export const CLIENT: Host = { mac: MAC.client, ip: IP.client };
export const SERVER: Host = { mac: MAC.server, ip: IP.server };
export const ROUTER: Host = { mac: MAC.router, ip: IP.router };
export const CLIENT6: Host = { mac: MAC.client, ip: V6.client };
export const SERVER6: Host = { mac: MAC.server, ip: V6.server };
export const ROUTER6: Host = { mac: MAC.router, ip: V6.router };
/** Client and router as they speak to their own link alone. */
export const CLIENT_LINK: Host = { mac: MAC.client, ip: V6.clientLink };
export const ROUTER_LINK: Host = { mac: MAC.router, ip: V6.routerLink };

/** Everybody who listens to a group, whose address its MAC address is made of. */
export function listeners(group: string): Host {
  if (group.includes(":")) return { mac: cat([0x33, 0x33], ip6b(group).subarray(12)), ip: group };
  const [, second = 0, third = 0, last = 0] = ip4b(group);
  return { mac: [0x01, 0x00, 0x5e, second & 0x7f, third, last], ip: group };
}

/** An IPv4 packet, or an IPv6 one, which of the options takes the time to live alone. */
export const ipFrame = (
  from: Host,
  to: Host,
  protocol: number,
  payload: Bytes,
  options?: Ip4Options,
): Buffer =>
  pad60(
    from.ip.includes(":")
      ? cat(eth(to.mac, from.mac, 0x86dd), ip6(from.ip, to.ip, protocol, payload, options?.ttl))
      : cat(eth(to.mac, from.mac, 0x0800), ip4(from.ip, to.ip, protocol, payload, options)),
  );

export const udpFrame = (
  from: Host,
  to: Host,
  sport: number,
  dport: number,
  payload: Bytes,
  options?: Ip4Options,
): Buffer => ipFrame(from, to, 17, udp(from.ip, to.ip, sport, dport, payload), options);

/** A datagram from the client to a port of the server. */
export const overUdp = (port: number, payload: Bytes, clientPort = 49152): Buffer =>
  udpFrame(CLIENT, SERVER, clientPort, port, payload);

/** An IPv4 packet in pieces that begin at these places of its payload. */
export const pieces = (
  from: Host,
  to: Host,
  id: number,
  protocol: number,
  payload: Buffer,
  starts: readonly number[],
): Buffer[] =>
  starts.map((offset, i) => {
    const end = starts[i + 1];
    const place = { id, df: false, mf: end !== undefined, offset };
    return ipFrame(from, to, protocol, payload.subarray(offset, end), place);
  });
