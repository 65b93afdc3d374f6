/** Frames carried in the tunnels that a unit can end, and in some that it cannot. */

import { be16 } from "../../core/shared/frame/bytes.ts";
import { type Bytes, cat, hex, u16, u32 } from "./bytes.ts";
import { CLIENT, type Host, ipFrame, SERVER, udpFrame } from "./hosts.ts";
import { gre, ip4, pad60 } from "./layers.ts";
import { IP, MAC } from "./plan.ts";

const ETHERNET = 0x6558;
const VNI = 200;

export const vxlan = (vni: number, inner: Bytes): Buffer =>
  cat(hex("08 00 00 00"), u32(vni * 0x100), inner);

/** Version, VLAN and session; no class of service, nothing cut off. */
const erspan = (version: number, session: number, vlan: number): Buffer =>
  cat(u16((version << 12) | vlan), u16(session & 0x3ff));

/** The header of type II, at index 0. */
export const erspan2 = (session: number, vlan: number): Buffer =>
  cat(erspan(1, session, vlan), u32(0));

/** The header of type III for an Ethernet frame, its time and group at 0. */
export const erspan3 = (session: number, vlan: number): Buffer =>
  cat(erspan(2, session, vlan), u32(0), u32(0));

/** The client's traffic on its way to the end of the tunnel. */
export const START: Host = { ...CLIENT, mac: MAC.router };

/** The hosts inside have private addresses. */
export const NEAR: Host = { ...CLIENT, ip: "10.0.0.1" };
export const FAR: Host = { ...SERVER, ip: "10.0.0.2" };

export const inVxlan = (frame: Buffer): Buffer =>
  udpFrame(START, SERVER, 55000, 4789, vxlan(VNI, frame));

export const inGeneve = (frame: Buffer): Buffer =>
  udpFrame(START, SERVER, 55000, 6081, cat(u16(0), u16(ETHERNET), u32(VNI * 0x100), frame));

const inGre = (protocol: number, body: Buffer, sequence?: number): Buffer =>
  ipFrame(START, SERVER, 47, gre(protocol, body, { sequence }));

export const inErspan2 = (frame: Buffer): Buffer => inGre(0x88be, cat(erspan2(10, 0), frame), 1);

export const inErspan3 = (frame: Buffer): Buffer => inGre(0x22eb, cat(erspan3(11, 0), frame), 1);

const IPV4 = 0x0800;
const IPV6 = 0x86dd;
const TAGS = new Set([0x8100, 0x88a8, 0x9100]);
const SHORTEST_HEADER = 20;

/** A frame's IP packet without the padding after it, and what stands before its EtherType. */
function packetOf(frame: Buffer): { link: Buffer; type: number; packet: Buffer } | null {
  let at = 12;
  while (TAGS.has(be16(frame, at)) && frame.length >= at + 6) at += 4;
  const type = be16(frame, at);
  const start = at + 2;
  if ((type !== IPV4 && type !== IPV6) || frame.length < start + SHORTEST_HEADER) return null;
  const length = type === IPV4 ? be16(frame, start + 2) : 40 + be16(frame, start + 4);
  if (length < SHORTEST_HEADER) return null;
  return { link: frame.subarray(0, at), type, packet: frame.subarray(start, start + length) };
}

/** The frame's IP packet in another one, between the same two MAC addresses. */
function inIp(frame: Buffer, carry: (type: number, packet: Buffer) => [number, Buffer]) {
  const found = packetOf(frame);
  if (!found) return null;
  const [protocol, payload] = carry(found.type, found.packet);
  return pad60(cat(found.link, u16(IPV4), ip4(IP.client, IP.server, protocol, payload)));
}

const TUNNELS: ReadonlyMap<string, (frame: Buffer) => Buffer | null> = new Map([
  ["vxlan", inVxlan],
  ["geneve", inGeneve],
  ["gre", (frame) => inGre(ETHERNET, frame)],
  ["erspan2", inErspan2],
  ["erspan3", inErspan3],
  ["ipip", (frame) => inIp(frame, (type, packet) => [type === IPV4 ? 4 : 41, packet])],
  ["greip", (frame) => inIp(frame, (type, packet) => [47, gre(type, packet)])],
]);

/** The frame in a tunnel of that kind; null for no such kind, or where it needs an IP packet. */
export const wrapFrame = (kind: string, frame: Buffer): Buffer | null =>
  TUNNELS.get(kind)?.(frame) ?? null;
