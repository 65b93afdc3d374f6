/** The tunnels that arrive at a port, and the one it settles on. */

import {
  BY_NAME,
  type CutTunnel,
  keyOf,
  pickedEncap,
  type Sender,
  type TunnelShape,
} from "../shared/tunnel.ts";
import { ipToString } from "./addresses.ts";
import { matchRules, type TunnelPacket } from "./classify.ts";
import type { Port, SeenKind } from "./run.ts";

/** The traffic is anybody's: what is kept of it has an end. */
const MOST_KINDS = 1000;
const MOST_MARKED = 32;
const MOST_SOURCES = 32;

const isPicked = (pick: string, { key, encap }: { key: string; encap: string }): boolean =>
  pick.startsWith(BY_NAME) ? pickedEncap(pick) === encap : pick === key;

export function countTunnel(port: Port, packet: TunnelPacket, frame: Uint8Array): void {
  const { learned, tally } = port;
  tally.tunnelFrames++;
  tally.lastTunnel = Date.now();
  tally.bytes += frame.length;
  const source = `${packet.srcMac} (${ipToString(packet.srcIp)})`;
  if (learned.sources.size < MOST_SOURCES) learned.sources.add(source);

  const key = keyOf(packet);
  const sender = { lastSource: source, lastSrcMac: packet.srcMac, sessionId: packet.id };
  countKind(learned.kinds, key, packet, sender, frame);
  if (isToSettle(port, key, packet)) {
    const { encap, offset, inner, vlan, innerEtype } = packet;
    const rules = matchRules(frame, packet);
    learned.tunnel = { encap, offset, inner, vlan, innerEtype, rules };
    port.behind = true;
  }
  // Another tunnel's would stand beside the one that the port settled on.
  if (!learned.tunnel || isOf(learned.tunnel, packet)) Object.assign(learned, sender);
}

const isOf = (tunnel: TunnelShape | null, { encap, offset }: TunnelPacket): boolean =>
  tunnel?.encap === encap && tunnel.offset === offset;

function countKind(
  kinds: Map<string, SeenKind>,
  key: string,
  packet: TunnelPacket,
  sender: Sender,
  frame: Uint8Array,
): void {
  const known = kinds.get(key);
  if (known) {
    known.frames++;
  } else if (kinds.size < MOST_KINDS) {
    const { encap, offset, inner, vlan, innerEtype, vid } = packet;
    const kind = { key, encap, offset, inner, vlan, innerEtype, vid, frames: 1 };
    const marks = { rules: matchRules(frame, packet), sender };
    kinds.set(key, kinds.size < MOST_MARKED ? { ...kind, marks } : kind);
  }
}

/** Without a choice the first tunnel stays. */
function isToSettle({ pick, learned, hw }: Port, key: string, packet: TunnelPacket): boolean {
  const { tunnel } = learned;
  if (pick === null) return !tunnel && !hw.armed;
  return isPicked(pick, { key, encap: packet.encap }) && !isOf(tunnel, packet);
}

/** Takes another choice: a tunnel that has been seen is settled on at once. */
export function choose(port: Port, pick: string | null): void {
  const { learned } = port;
  port.pick = pick;
  learned.tunnel = null;
  if (pick === null) return;
  const kind = byFrames(learned.kinds).find((seen) => seen.marks && isPicked(pick, seen));
  if (!kind?.marks) return;
  const { encap, offset, inner, vlan, innerEtype, marks } = kind;
  learned.tunnel = { encap, offset, inner, vlan, innerEtype, rules: marks.rules };
  Object.assign(learned, marks.sender);
}

/** The tunnel as it is now cut, for when no packet of it can be seen. */
export function cutNow({ ip, learned }: Port): CutTunnel | null {
  const { vid, tunnel, lastSource, lastSrcMac, sessionId } = learned;
  return ip && tunnel && { ip: ipToString(ip), vid, tunnel, lastSource, lastSrcMac, sessionId };
}

/** The tunnel that was cut last, where the port may still settle on it. */
export function recallable({ ip, pick, learned, lastCut }: Port): CutTunnel | null {
  if (learned.tunnel || !lastCut || !ip || lastCut.ip !== ipToString(ip)) return null;
  const { tunnel } = lastCut;
  const isAllowed = pick === null || isPicked(pick, { key: keyOf(tunnel), encap: tunnel.encap });
  return isAllowed ? lastCut : null;
}

/** The most frequent first. */
export const byFrames = (kinds: ReadonlyMap<string, SeenKind>): SeenKind[] =>
  [...kinds.values()].sort((one, other) => other.frames - one.frames);
