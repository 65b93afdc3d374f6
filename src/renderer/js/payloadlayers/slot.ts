import { be16 } from "../dissect/bytes.ts";
import { baseKey } from "../dissect/names.ts";
import { endsInTrailer, PRP_LEN } from "../dissect/padding.ts";
import { TRAILER } from "../dissect/raw.ts";
import { type FrameNode, preLen, type Raw } from "../dissect.ts";
import { endOf } from "../headers/layers.ts";

/** What a layer carries: datagrams of a port, packets of an IP protocol, or what an EtherType names. */
export type PayloadKind = "udp" | "tcp" | "ip" | "ip6" | "eth";

const KINDS = new Map<string, PayloadKind>([
  ["udp", "udp"],
  ["tcp", "tcp"],
  ["ip", "ip"],
  ["ipv6", "ip6"],
  ["eth", "eth"],
  ["vlan", "eth"],
  ["rtag", "eth"],
]);

/** The payload that a layer of that key takes; undefined for one that takes none. */
export const payloadKind = (key: string): PayloadKind | undefined => KINDS.get(baseKey(key));

/** Where a layer's payload lies, and where the layer names it: two ports, a protocol or a type. */
export interface PayloadSlot {
  readonly kind: PayloadKind;
  readonly from: number;
  readonly to: number;
  readonly at: number;
}

export function slotOf(
  frame: Uint8Array,
  layers: readonly FrameNode[],
  key: string | undefined,
  raw: Raw,
): PayloadSlot | null {
  const place = layers.findIndex((each) => each.key === key);
  const layer = layers[place];
  const kind = layer && payloadKind(layer.key);
  if (!kind) return null;
  const { start, len } = layer;
  // what stands around a layer bounds it: a fragment's own length reaches past its packet
  const end = endOf(layers.slice(0, place), start, frame.length - (preLen(raw) > 0 ? TRAILER : 0));
  const slot = (from: number, to: number, at: number) => {
    const stop = Math.min(to, end);
    return { kind, from, to: Math.max(from, stop), at };
  };
  const from = start + len;
  switch (kind) {
    case "udp":
      return slot(from, start + be16(frame, start + 4), start);
    case "tcp":
      return slot(from, end, start);
    case "ip":
      return slot(from, start + be16(frame, start + 2), start + 9);
    case "ip6":
      return slot(from, from + be16(frame, start + 4), start + 6);
    case "eth": {
      // the tags belong to the link header: what it carries stands behind the last of them
      const others = layers.slice(place + 1);
      const next = others.findIndex(({ key }) => !["vlan", "rtag"].includes(baseKey(key)));
      const last = others[(next < 0 ? others.length : next) - 1] ?? layer;
      const behind = last.start + last.len;
      return slot(behind, end, behind - 2);
    }
  }
}

/** Where what a link carries ends, ahead of the trailer of a network that counts it. */
export const beforeTrailer = (frame: Uint8Array, { kind, from, to }: PayloadSlot): number =>
  kind === "eth" && endsInTrailer(frame, from, to) ? to - PRP_LEN : to;
