import { put16 } from "../../../core/shared/frame/bytes.ts";
import { be16 } from "../dissect/bytes.ts";
import { baseKey } from "../dissect/names.ts";
import { dissect, type Raw } from "../dissect.ts";
import type { LayerEdit } from "../frameedit/splice.ts";
import { refill } from "./payload.ts";
import { beforeTrailer, slotOf } from "./slot.ts";

export type Transport = "udp" | "tcp" | "icmp";
export type Network = "ip" | "ipv6";

/** In the order of the menus. */
export const TRANSPORTS: readonly (readonly [kind: Transport, name: string])[] = [
  ["udp", "UDP"],
  ["tcp", "TCP"],
  ["icmp", "ICMP echo request"],
];
export const NETWORKS: readonly (readonly [kind: Network, name: string])[] = [
  ["ip", "IPv4"],
  ["ipv6", "IPv6"],
];

const PROTOCOL = { udp: 17, tcp: 6, icmp: 1, icmpv6: 58 };

/** Bytes of 16-bit words. */
const words = (...values: readonly number[]) =>
  values.flatMap((value) => [value >> 8, value & 0xff]);

/** The ports of a transport that has none to take over: the discard service's. */
const PORTS = [49152, 9] as const;

/** A header for a payload of that size, the checksum left at 0. */
function transportHeader(
  kind: keyof typeof PROTOCOL,
  [from, to]: readonly [number, number],
  size: number,
): number[] {
  switch (kind) {
    case "udp":
      return words(from, to, 8 + size, 0);
    case "tcp":
      // an acknowledgment, which pushes what it carries
      return words(from, to, 0, 1, 0, 1, size > 0 ? 0x5018 : 0x5010, 0xffff, 0, 0);
    case "icmp":
      return words(0x0800, 0, 1, 1);
    case "icmpv6":
      return words(0x8000, 0, 1, 1);
  }
}

/** The frame with that transport on an IP layer, in place of the one that it has. */
export function setTransport(
  frame: Uint8Array,
  ipKey: string,
  kind: Transport,
  { raw = 0 }: { readonly raw?: Raw } = {},
): LayerEdit {
  const layers = dissect(frame, { raw });
  const slot = slotOf(frame, layers, ipKey, raw);
  if (slot?.kind !== "ip" && slot?.kind !== "ip6") return { error: "none" };
  const { from, to, at } = slot;
  const old = layers.find(({ start, key }) => start === from && baseKey(key) in PROTOCOL);
  const isIcmp = old?.key.startsWith("icmp"); // whose layer holds its payload, too
  const ports = old && !isIcmp ? ([be16(frame, from), be16(frame, from + 2)] as const) : PORTS;
  const del = Math.min(isIcmp ? 8 : (old?.len ?? 0), to - from);
  const made = kind === "icmp" && slot.kind === "ip6" ? "icmpv6" : kind;
  return refill(frame, layers, raw, {
    at: from,
    del,
    ins: transportHeader(made, ports, to - from - del),
    inside: from - 1,
    point: (out) => {
      out[at] = PROTOCOL[made];
    },
  });
}

/** Between addresses and for a protocol that are kept for examples. */
const networkHeader = (kind: Network, size: number): number[] =>
  kind === "ip"
    ? words(0x4500, 20 + size, 1, 0, 0x40fd, 0, 0xc000, 0x0201, 0xc633, 0x6401)
    : words(
        ...[0x6000, 0, size, 0x3b40],
        ...[0x2001, 0x0db8, 0, 0, 0, 0, 0, 1],
        ...[0x2001, 0x0db8, 0, 0, 0, 0, 0, 2],
      );

/** The frame with an IP header around all that a link layer carries. */
export function setNetwork(
  frame: Uint8Array,
  linkKey: string,
  kind: Network,
  { raw = 0 }: { readonly raw?: Raw } = {},
): LayerEdit {
  const layers = dissect(frame, { raw });
  const slot = slotOf(frame, layers, linkKey, raw);
  if (slot?.kind !== "eth") return { error: "none" };
  const { from, at } = slot;
  return refill(frame, layers, raw, {
    at: from,
    ins: networkHeader(kind, beforeTrailer(frame, slot) - from),
    inside: from - 1,
    point: (out) => put16(out, at, kind === "ip" ? 0x0800 : 0x86dd),
  });
}
