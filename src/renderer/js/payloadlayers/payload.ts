import { put16 } from "../../../core/shared/frame/bytes.ts";
import { be16 } from "../dissect/bytes.ts";
import { baseKey, FIRST_TYPE } from "../dissect/names.ts";
import { endsInTrailer } from "../dissect/padding.ts";
import { dissect, type FrameNode, type Raw } from "../dissect.ts";
import { type LayerEdit, type Splice, splice } from "../frameedit/splice.ts";
import { layerAt } from "../headers/layers.ts";
import { beforeTrailer, type PayloadSlot, slotOf } from "./slot.ts";

/** What a layer names its payload by. */
type PayloadName =
  | { readonly kind: "udp" | "tcp"; readonly sport: number; readonly dport: number }
  | { readonly kind: "ip" | "ip6"; readonly proto: number }
  | { readonly kind: "eth"; readonly etype: number };

export type LayerPayload = PayloadName & { readonly bytes: Uint8Array };

function nameIn(frame: Uint8Array, { kind, at }: PayloadSlot): PayloadName {
  switch (kind) {
    case "udp":
    case "tcp":
      return { kind, sport: be16(frame, at), dport: be16(frame, at + 2) };
    case "ip":
    case "ip6":
      return { kind, proto: frame[at] ?? 0 };
    case "eth":
      return { kind, etype: be16(frame, at) };
  }
}

function writeName(frame: Uint8Array, at: number, name: PayloadName): void {
  if ("sport" in name) {
    put16(frame, at, name.sport);
    put16(frame, at + 2, name.dport);
  } else if ("etype" in name) {
    put16(frame, at, name.etype);
  } else {
    frame[at] = name.proto;
  }
}

/** The layers whose payload counts as the frame's own, the first one that it has. */
const CARRIERS: readonly (readonly string[])[] = [["udp", "tcp"], ["ip", "ipv6"], ["eth"]];

/** What a frame carries in its outermost transport, else IP, else Ethernet header. */
export function payloadOf(frame: Uint8Array, raw: Raw = 0): LayerPayload | null {
  const layers = dissect(frame, { raw });
  const firsts = CARRIERS.map((keys) => layers.find(({ key }) => keys.includes(baseKey(key))));
  const carrier = firsts.find((layer) => layer !== undefined);
  const slot = slotOf(frame, layers, carrier?.key, raw);
  if (!slot || slot.to === slot.from) return null;
  const name = nameIn(frame, slot);
  if (name.kind === "eth" && name.etype < FIRST_TYPE) return null;
  return { ...name, bytes: frame.slice(slot.from, slot.to) };
}

/** Exchanges what stands in a payload, and opens the layer that then starts there. */
export function refill(
  frame: Uint8Array,
  layers: readonly FrameNode[],
  raw: Raw,
  change: Splice,
): LayerEdit {
  const edit = splice(frame, layers, raw, change);
  const first = "data" in edit && layerAt(edit.data, raw, change.at);
  return first ? { ...edit, open: `/${first.key}` } : edit;
}

/** The frame with another payload in one of its layers, or with none there. */
export function setPayload(
  frame: Uint8Array,
  key: string,
  payload: LayerPayload | null,
  { raw = 0 }: { readonly raw?: Raw } = {},
): LayerEdit {
  const layers = dissect(frame, { raw });
  const slot = slotOf(frame, layers, key, raw);
  if (!slot) return { error: "none" };
  const { kind, from, at } = slot;
  // one that comes with a trailer of its own takes the old one's place, too
  const isTrailed = payload && endsInTrailer(payload.bytes, 0, payload.bytes.length);
  const to = isTrailed ? slot.to : beforeTrailer(frame, slot);
  const emptied = { at: from, del: to - from, inside: from - 1 };
  if (!payload) {
    // the length of IEEE 802.3, which did not count the padding that has gone, too
    const counted = kind === "eth" && be16(frame, at) < FIRST_TYPE;
    return splice(frame, layers, raw, { ...emptied, point: (out) => counted && put16(out, at, 0) });
  }
  if (payload.kind !== kind) return { error: "kind" };
  const point = (out: Uint8Array) => writeName(out, at, payload);
  return refill(frame, layers, raw, { ...emptied, ins: payload.bytes, point });
}
