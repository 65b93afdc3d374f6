/** Whole frames between the hosts of the address plan. */

import { type Bytes, cat } from "./bytes.ts";
import { eth, type Ip4Options, ip4, ip6, pad60, udp } from "./layers.ts";
import { IP, MAC, V6 } from "./plan.ts";

export interface Host {
  readonly mac: Bytes;
  readonly ip: string;
}

export const CLIENT: Host = { mac: MAC.client, ip: IP.client };
export const SERVER: Host = { mac: MAC.server, ip: IP.server };
export const ROUTER: Host = { mac: MAC.router, ip: IP.router };
export const CLIENT6: Host = { mac: MAC.client, ip: V6.client };
export const SERVER6: Host = { mac: MAC.server, ip: V6.server };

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
