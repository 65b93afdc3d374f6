/** What a frame is to the ports that have an address: a request, a tunnel packet, or neither. */

import { be16, be24, be32 } from "../shared/frame/bytes.ts";
import type { PerPort, PortIndex } from "../shared/ports.ts";
import {
  type ByteRule,
  type Encapsulation,
  MOST_RULES,
  type TunnelShape,
} from "../shared/tunnel.ts";
import { macToString } from "./addresses.ts";

export interface ArpRequest {
  readonly kind: "arp-request";
  readonly port: PortIndex;
  readonly vid: number;
  readonly senderMac: string;
  readonly senderIp: Uint8Array;
}

export interface EchoRequest {
  readonly kind: "icmp-echo";
  readonly port: PortIndex;
  readonly vid: number;
  /** Where the IPv4 header begins. */
  readonly l3: number;
}

export interface TunnelPacket extends TunnelShape {
  readonly kind: "tunnel";
  readonly port: PortIndex;
  /** The outermost tag's VLAN; 0 untagged. */
  readonly vid: number;
  /** The VNI, session or key, where the frame has one. */
  readonly id: number | null;
  readonly srcMac: string;
  readonly srcIp: Uint8Array;
}

export type EndpointFrameClass =
  ArpRequest | EchoRequest | TunnelPacket | { readonly kind: "other"; readonly port: PortIndex };

/** Ethertypes, which are GRE's protocol types too. */
const ARP = 0x0806;
const IPV4 = 0x0800;
const IPV6 = 0x86dd;
const VLAN = 0x8100;
const QINQ = 0x88a8;
const ERSPAN2 = 0x88be;
const ERSPAN3 = 0x22eb;
const ETHERNET = 0x6558;

/** IPv4 protocols. */
const ICMP = 1;
const IP_IN_IP = 4;
const UDP = 17;
const IPV6_IN_IP = 41;
const GRE = 47;

const VXLAN_PORT = 4789;
const SHORTEST = 42;
const ECHO = 8;
const FRAGMENT_OFFSET = 0x1fff;

const PREAMBLE = [0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0xd5];

/** A unit that captures raw frames hands over what comes before the addresses, too. */
export const withoutPreamble = (frame: Uint8Array): Uint8Array =>
  PREAMBLE.every((byte, at) => frame[at] === byte) ? frame.subarray(PREAMBLE.length) : frame;

/** Null for a frame to none of the addresses; a port that answers for nothing has none. */
export function classify(
  frame: Uint8Array,
  ips: PerPort<Uint8Array | null>,
): EndpointFrameClass | null {
  if (frame.length < SHORTEST) return null;
  const { type, vid, vlan, at } = untagged(frame);
  if (type === ARP) {
    const port = portOf(frame, at + 24, ips);
    if (port === null || frame.length < at + 28 || be16(frame, at + 6) !== 1) return null;
    const senderMac = macToString(frame.subarray(at + 8, at + 14));
    return {
      kind: "arp-request",
      port,
      vid,
      senderMac,
      senderIp: frame.subarray(at + 14, at + 18),
    };
  }

  const l4 = at + headerLength(frame, at);
  if (type !== IPV4 || l4 < at + 20 || frame.length < l4) return null;
  const port = portOf(frame, at + 16, ips);
  if (port === null) return null;
  // What follows the header of a later fragment is the middle of a packet.
  if (be16(frame, at + 6) & FRAGMENT_OFFSET) return { kind: "other", port };
  if (frame[at + 9] === ICMP && frame.length >= l4 + 8 && frame[l4] === ECHO) {
    return { kind: "icmp-echo", port, vid, l3: at };
  }
  const found = encapsulation(frame, frame[at + 9], l4);
  if (!found) return { kind: "other", port };
  const srcMac = macToString(frame.subarray(6, 12));
  const srcIp = frame.subarray(at + 12, at + 16);
  return { kind: "tunnel", port, vid, vlan, srcMac, srcIp, innerEtype: IPV4, ...found };
}

function untagged(frame: Uint8Array) {
  let at = 12;
  let vid = 0;
  let vlan = 0;
  let type = be16(frame, at);
  while ((type === VLAN || type === QINQ) && frame.length >= at + 6) {
    if (vlan === 0) vid = be16(frame, at + 2) & 0x0fff;
    vlan++;
    at += 4;
    type = be16(frame, at);
  }
  return { type, vid, vlan, at: at + 2 };
}

const headerLength = (frame: Uint8Array, l3: number) => ((frame[l3] ?? 0) & 0x0f) * 4;

function portOf(frame: Uint8Array, at: number, ips: PerPort<Uint8Array | null>): PortIndex | null {
  const isAt = (ip: Uint8Array | null) => ip?.every((byte, i) => frame[at + i] === byte);
  return isAt(ips[0]) ? 0 : isAt(ips[1]) ? 1 : null;
}

type Wrapping = Pick<TunnelPacket, "offset" | "inner" | "id"> & {
  encap: Encapsulation;
  innerEtype?: number;
};

function encapsulation(
  frame: Uint8Array,
  protocol: number | undefined,
  l4: number,
): Wrapping | null {
  const plain = { inner: "ip", offset: l4, id: null } as const;
  if (protocol === IP_IN_IP) return { ...plain, encap: "IP in IP" };
  if (protocol === IPV6_IN_IP) return { ...plain, encap: "IPv6 in IP", innerEtype: IPV6 };
  if (protocol === GRE && frame.length >= l4 + 4) return greOf(frame, l4);
  if (protocol !== UDP || frame.length < l4 + 8 || be16(frame, l4 + 2) !== VXLAN_PORT) return null;
  const offset = l4 + 16;
  const id = frame.length >= offset ? be24(frame, l4 + 12) : null;
  return { encap: "VXLAN", inner: "ethernet", offset, id };
}

const CHECKSUM_FLAG = 0x8000;
const KEY_FLAG = 0x2000;
const SEQUENCE_FLAG = 0x1000;

function greOf(frame: Uint8Array, l4: number): Wrapping {
  const flags = be16(frame, l4);
  const protocol = be16(frame, l4 + 2);
  const words = [CHECKSUM_FLAG, KEY_FLAG, SEQUENCE_FLAG].filter((flag) => flags & flag).length;
  const offset = l4 + 4 + 4 * words;
  const keyAt = l4 + (flags & CHECKSUM_FLAG ? 8 : 4);
  const id = flags & KEY_FLAG && frame.length >= keyAt + 4 ? be32(frame, keyAt) : null;

  if (protocol === ERSPAN2 && !(flags & SEQUENCE_FLAG)) {
    return { encap: "ERSPAN type I", inner: "ethernet", offset, id };
  }
  if (protocol === ERSPAN2 || protocol === ERSPAN3) return erspanOf(frame, offset, protocol);
  if (protocol === ETHERNET) return { encap: "GRE (Ethernet)", inner: "ethernet", offset, id };
  if (protocol === IPV4) return { encap: "GRE (IP)", inner: "ip", offset, id };
  if (protocol === IPV6) {
    return { encap: "GRE (IPv6)", inner: "ip", offset, id, innerEtype: IPV6 };
  }
  const number = protocol.toString(16).padStart(4, "0");
  return { encap: `GRE (0x${number})`, inner: "ip", offset, id, innerEtype: protocol };
}

const SESSION = 0x03ff;

function erspanOf(frame: Uint8Array, at: number, protocol: number): Wrapping {
  const id = frame.length >= at + 4 ? be16(frame, at + 2) & SESSION : null;
  if (protocol === ERSPAN2) {
    return { encap: "ERSPAN type II", inner: "ethernet", offset: at + 8, id };
  }
  // The platform's own header follows where the last bit says so.
  const more = frame.length >= at + 12 && (frame[at + 11] as number) & 1 ? 8 : 0;
  return { encap: "ERSPAN type III", inner: "ethernet", offset: at + 12 + more, id };
}

/** The unit's filter looks no further into a frame. */
export const LAST_OFFSET = 127;

/**
 * The bytes by which the unit tells this packet's tunnel from other traffic. Of more than the filter
 * holds, those that only tell tunnels of one kind apart are left out.
 */
export function matchRules(frame: Uint8Array, { vlan }: { readonly vlan: number }): ByteRule[] {
  const type = 12 + 4 * vlan;
  const l3 = type + 2;
  const l4 = l3 + headerLength(frame, l3);
  const protocol = frame[l3 + 9];
  const has4 = protocol === UDP || protocol === GRE;
  // Without a type or port of their own, packets are told from later fragments by the offset's low byte.
  const telling = has4 ? [l4 + 2, l4 + 3] : [l3 + 7];
  // A tag's priority may differ from packet to packet: its byte is no mark.
  const tags = Array.from({ length: vlan }, (_, tag) => 12 + 4 * tag);
  const offsets = [
    ...[type, type + 1, l3 + 9, l3 + 16, l3 + 17, l3 + 18, l3 + 19],
    ...telling,
    ...tags.flatMap((tag) => [tag, tag + 1, tag + 3]),
    ...(protocol === GRE ? [l4] : []),
    l3,
  ];
  return offsets
    .filter((offset) => offset <= LAST_OFFSET)
    .slice(0, MOST_RULES)
    .map((offset) => ({ offset, value: frame[offset] ?? 0 }));
}
