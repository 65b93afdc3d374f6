/** How hosts on an IPv6 link find out about each other. */

import { type Bytes, cat, u32 } from "./bytes.ts";
import { type Host, ipFrame } from "./hosts.ts";
import { icmp6 } from "./layers.ts";
import { ip6b, MAC, V6 } from "./plan.ts";

/** The group that the server's neighbours reach it by before they know its MAC address. */
const SERVER_GROUP: Host = { mac: MAC.v6mcast(0, 0, 0x20), ip: "ff02::1:ff00:20" };

/** A message that no router has passed on, or it would have lowered the hop limit. */
export const onLink = (from: Host, to: Host, type: number, body: Bytes): Buffer =>
  ipFrame(from, to, 58, icmp6(from.ip, to.ip, type, 0, body), { ttl: 255 });

/** A message about the server's address, with the sender's MAC address as its option. */
const aboutServer = (from: Host, to: Host, type: number, flags: number, option: number): Buffer =>
  onLink(from, to, type, cat(u32(flags), ip6b(V6.server), [option, 1], from.mac));

export const solicitation = (from: Host): Buffer => aboutServer(from, SERVER_GROUP, 135, 0, 1);

/** It was asked for, and is to replace what the other one knew. */
export const advertisement = (from: Host, to: Host): Buffer =>
  aboutServer(from, to, 136, 0x60000000, 2);
