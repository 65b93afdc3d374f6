/** What a layer's menu does to the frames that have the layer. */

import { baseKey } from "../dissect/names.ts";
import type { FrameNode } from "../dissect.ts";
import type { LayerEdit } from "../frameedit.ts";
import { isIp, isLink } from "../headers/layers.ts";
import {
  type HeaderKind,
  headerChoices,
  insertHeader,
  removeHeader,
  stripTunnel,
} from "../headers.ts";
import {
  NETWORKS,
  payloadKind,
  setNetwork,
  setPayload,
  setTransport,
  TRANSPORTS,
} from "../payloadlayers.ts";
import { templateMenu } from "../templatemenu.ts";
import type { MenuItem } from "../ui.ts";
import type { Application } from "./applications.ts";
import { dissected, type ShownFrame } from "./frames.ts";
import type { MergedNode } from "./merge.ts";
import { WRAPS } from "./wraps.ts";

const HEADER_NAME: Readonly<Record<HeaderKind, string>> = {
  vlan: "VLAN tag (802.1Q)",
  qinq: "QinQ outer tag (802.1ad)",
  vlan9100: "VLAN tag (0x9100)",
  rtag: "Redundancy tag (802.1CB R-TAG)",
  mpls: "MPLS label",
  ip4ra: "IPv4 option: Router Alert",
  ip6hbh: "IPv6 Hop-by-Hop options",
  ip6rt: "IPv6 Routing header",
  ip6frag: "IPv6 Fragment header",
  ip6dst: "IPv6 Destination options",
  tcpmss: "TCP option: MSS",
  tcpsack: "TCP option: SACK permitted",
  tcpts: "TCP option: Timestamps",
  tcpws: "TCP option: Window scale",
};

type Operation = (frame: ShownFrame) => LayerEdit;

export interface LayerMenuOptions {
  readonly frames: readonly ShownFrame[];
  readonly applications: readonly Application[];
  /** Does it to every frame shown. */
  readonly operate: (operation: Operation) => void;
  readonly encapsulate: (kind: string) => void;
}

/** The layer that the menu was opened on, in the first frame that has it. */
interface Target {
  readonly key: string;
  readonly layers: readonly FrameNode[];
  readonly at: number;
  /** An entry of the menu. */
  readonly does: (label: string, operation: Operation) => MenuItem;
}

type Layer = FrameNode | undefined;

const isOneOf = (keys: readonly string[], layer: Layer) => keys.includes(baseKey(layer?.key ?? ""));
const isTransport = (layer: Layer) => isOneOf(["udp", "tcp", "icmp", "icmpv6"], layer);

const submenu = (label: string, items: readonly MenuItem[]): MenuItem[] =>
  items.length > 0 ? [{ label, submenu: items }] : [];

function headerEntries({ key, layers, does }: Target): MenuItem[] {
  const { remove, tunnel, ...choices } = headerChoices(layers, key);
  const kinds = (where: "before" | "after") =>
    choices[where].map((kind) =>
      does(HEADER_NAME[kind], ({ bytes, raw }) => insertHeader(bytes, kind, { raw, key, where })),
    );
  const removal = remove === "header" ? "Remove this header" : "Remove the IPv4 options";
  return [
    ...submenu("Insert header before", kinds("before")),
    ...submenu("Insert header after", kinds("after")),
    ...(remove
      ? [does(removal, ({ bytes, raw }) => removeHeader(bytes, key, { raw, what: remove }))]
      : []),
    ...(tunnel
      ? [does("Remove the tunnel encapsulation", ({ bytes, raw }) => stripTunnel(bytes, { raw }))]
      : []),
  ];
}

const isOf = (kind: string, layer: Layer) => baseKey(layer?.key ?? "").startsWith(kind);

/** On a transport as on the IP layer below it. */
function transportEntries({ layers, at, does }: Target): MenuItem[] {
  const has = layers.slice(at, at + 2).find(isTransport);
  const ip = layers.slice(0, at + 1).findLast(isIp);
  if (!ip || !(isIp(layers[at]) || isTransport(layers[at]))) return [];
  const others = TRANSPORTS.filter(([kind]) => !has || !isOf(kind, has));
  const entries = others.map(([kind, name]) => {
    const label = kind === "icmp" && baseKey(ip.key) === "ipv6" ? "ICMPv6 echo request" : name;
    return does(label, (frame) => {
      const own = dissected(frame);
      const above = own.slice(own.findIndex(({ key }) => key === ip.key) + 1);
      // it may stand behind extension headers, while an added one goes ahead of those
      const old = has ? above.find((layer) => isTransport(layer) || isIp(layer)) : above[0];
      const stays = isTransport(old) && (!has || isOf(kind, old));
      return stays ? { error: "none" } : setTransport(frame.bytes, ip.key, kind, frame);
    });
  });
  return submenu(has ? "Change transport to" : "Add transport layer", entries);
}

/** Whether a link header ends there that carries no network yet. */
const endsLink = (layers: readonly FrameNode[], at: number) =>
  isLink(layers[at]) && !isOneOf(["vlan", "rtag", "ip", "ipv6", "arp", "mpls"], layers[at + 1]);

function networkEntries({ key, layers, at, does }: Target): MenuItem[] {
  if (!endsLink(layers, at)) return [];
  const entries = NETWORKS.map(([kind, name]) =>
    does(name, (frame) => {
      const own = dissected(frame);
      const place = own.findIndex((layer) => layer.key === key);
      return endsLink(own, place) ? setNetwork(frame.bytes, key, kind, frame) : { error: "none" };
    }),
  );
  return submenu("Add network layer", entries);
}

function applicationEntries(
  { key, does }: Target,
  { applications, operate }: LayerMenuOptions,
): MenuItem[] {
  const kind = payloadKind(key);
  if (!kind) return [];
  const fitting = applications.filter(({ payload }) => payload.kind === kind);
  const menu = templateMenu(fitting, ({ payload }) =>
    operate(({ bytes, raw }) => setPayload(bytes, key, payload, { raw })),
  );
  return [
    { label: "Add application layer", submenu: menu, disabled: fitting.length === 0 },
    does("Remove payload", ({ bytes, raw }) => setPayload(bytes, key, null, { raw })),
  ];
}

/** The menu's sections, of which some may be empty. */
export function layerMenu(
  { key, members }: MergedNode,
  options: LayerMenuOptions,
): readonly (readonly MenuItem[])[] {
  const frame = options.frames[members[0]?.place ?? 0];
  const layers = frame ? dissected(frame) : [];
  const target: Target = {
    ...{ key, layers, at: layers.findIndex((layer) => layer.key === key) },
    does: (label, operation) => ({ label, onPick: () => options.operate(operation) }),
  };
  const wraps = WRAPS.map(([kind, label]) => ({ label, onPick: () => options.encapsulate(kind) }));
  return [
    headerEntries(target),
    submenu("Encapsulate", wraps),
    transportEntries(target),
    networkEntries(target),
    applicationEntries(target, options),
  ];
}
