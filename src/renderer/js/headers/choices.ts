/*
 * Works out which headers can be put before or after a layer, what can be removed from it, and
 * whether a tunnel is involved. The layer is found by its key among the dissected layers, and its
 * neighbours decide about tags and labels. Keys of repeated layers are reduced to their base
 * first, so that "ip#2" is offered what "ip" is.
 */
import { baseKey } from "../dissect/names.ts";
import type { FrameNode } from "../dissect.ts";
import { EXT6, type HeaderKind, IP4OPT, kindsOf, TAG, TCPOPT } from "./bytes.ts";
import { isIp, isLink } from "./layers.ts";

/** What the menu of a layer offers. */
export interface HeaderChoices {
  readonly before: readonly HeaderKind[];
  readonly after: readonly HeaderKind[];
  /** The header itself can go, or only the options in it. */
  readonly remove: "header" | "options" | null;
  /** A tunnel carries the layer, or is one. */
  readonly tunnel: boolean;
}

const TAGS = kindsOf(TAG);
const MPLS: readonly HeaderKind[] = ["mpls"];

const TUNNELS = new Set(["vxlan", "geneve", "gre", "erspan"]);

const baseOf = (layer: FrameNode | undefined) => baseKey(layer?.key ?? "");

function tunnelled(layers: readonly FrameNode[], place: number): boolean {
  const layer = layers[place];
  const base = baseOf(layer);
  // A repeated layer's key differs from its base, as "eth#2" does from "eth": a second Ethernet or
  // IP layer can only have come inside something.
  const carried = layer?.key !== base && (base === "eth" || isIp(layer));
  // The last test marks the outer IP header: in "eth ip udp vxlan eth#2 ip#2" it is true for "ip",
  // because "ip#2" follows.
  return TUNNELS.has(base) || carried || (isIp(layer) && layers.slice(place + 1).some(isIp));
}

export function headerChoices(layers: readonly FrameNode[], key: string): HeaderChoices {
  const place = layers.findIndex((layer) => layer.key === key);
  const layer = layers[place];
  // A label is offered only directly ahead of IP.
  const label = isIp(layers[place + 1]) ? MPLS : [];
  const before = isLink(layers[place - 1]) ? [...TAGS, ...MPLS] : [];
  // What a layer without a case of its own gets, and also a key that isn't in the frame.
  const choices = { before: [], after: [], remove: null, tunnel: tunnelled(layers, place) };
  switch (baseOf(layer)) {
    case "eth":
      return { ...choices, after: [...TAGS, ...label] };
    case "vlan":
    case "rtag":
      return { ...choices, before: TAGS, after: [...TAGS, ...label], remove: "header" };
    case "mpls":
      return { ...choices, before: MPLS, after: MPLS, remove: "header" };
    case "ip": {
      // An IP header itself never goes from here, only its options, and those only when it has
      // some.
      const options = layer?.children.some((child) => child.key === "options");
      return { ...choices, before, after: kindsOf(IP4OPT), remove: options ? "options" : null };
    }
    case "ipv6":
      return { ...choices, before, after: kindsOf(EXT6) };
    case "ext":
      return { ...choices, after: kindsOf(EXT6), remove: "header" };
    case "tcp":
      return { ...choices, after: kindsOf(TCPOPT) };
    default:
      return choices;
  }
}
