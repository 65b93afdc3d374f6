import { internetChecksum } from "../../../core/shared/frame/checksum.ts";
import { be16, be32, hex, ip4, mac, type Names, named, nameOf } from "./bytes.ts";
import { baseKey, ETYPE, pushNamed, typeText } from "./names.ts";
import {
  bits,
  type DissectionContext,
  type Dissector,
  data,
  field,
  layer,
  lenOf,
  push,
} from "./nodes.ts";
import { asData, nests, sets } from "./sets.ts";

const HEADER = 14;
const TAG = 4;
const RTAG_LEN = 6;
const MOST_TAGS = 4;
const MOST_LABELS = 8;
const ARP_LEN = 28;
/** Below this a type field is an IEEE 802.3 length. */
const FIRST_TYPE = 0x0600;
const PROFINET = 0x8892;
const R_TAG = 0xf1c1;
const HSR = 0x892f;

const PRIORITIES: Names = [
  "Best Effort (default)",
  "Background",
  "Excellent Effort",
  "Critical Applications",
  "Video",
  "Voice",
  "Internetwork Control",
  "Network Control",
];

const ARP_OPS: Names = [undefined, "request", "reply"];

const isTag = (type: number) => type === 0x8100 || type === 0x88a8 || type === 0x9100;

const priorityText = (pcp: number) => named(PRIORITIES, pcp);
const deiText = (dei: number) => (dei ? "Eligible" : "Ineligible");

/** The type at an offset, which is a length when it is small: of what follows it. */
const typeField = (type: number, at: number) =>
  type < FIRST_TYPE
    ? lenOf(field("length", "Length", type, at, 2), "be16", at + 2, at + 2 + type)
    : field("type", "Type", typeText(type), at, 2);

const TAG_KEYS = new Set(["vlan", "rtag", "hsr"]);

/** Whether one more tag may stand behind those that the frame's header has had so far. */
function takesTag({ layers }: DissectionContext): boolean {
  const other = layers.findLastIndex(({ key }) => !TAG_KEYS.has(baseKey(key)));
  return layers.length - 1 - other < MOST_TAGS;
}

export const ethernet: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < HEADER) {
    push(ctx, data(f, at, end, "Truncated frame"));
    return;
  }
  const eth = push(ctx, layer("eth", "Ethernet II", at, HEADER, ["src", "dst"]));
  eth.children.push(
    field("dst", "Destination", mac(f, at), at, 6),
    field("src", "Source", mac(f, at + 6), at + 6, 6),
  );
  if (!ctx.afdx && be32(f, at) === 0x03000000) {
    afdx(ctx, at, end);
  }
  const type = be16(f, at + 12);
  if (type < FIRST_TYPE) {
    eth.name = "IEEE 802.3 Ethernet";
  }
  eth.children.push(typeField(type, at + 12));
  afterType(ctx, at + 12, end);
};

/**
 * Takes apart what the type field at `at` stands before: tags, which end in such a field themselves,
 * and then a packet of IEEE 802.3 or what the type names.
 */
export const afterType: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  let o = at;
  let type = be16(f, o);
  while (isTag(type) && end - o >= 2 + TAG && takesTag(ctx)) {
    const title = nameOf(ETYPE, type) ?? "";
    const vlan = push(ctx, layer("vlan", title, o + 2, TAG, ["vid"]));
    type = be16(f, o + TAG);
    vlan.children.push(
      bits(f, "pcp", "Priority", o + 2, 2, 13, 3, { show: priorityText }),
      bits(f, "dei", "DEI", o + 2, 2, 12, 1, { show: deiText }),
      bits(f, "vid", "ID", o + 2, 2, 0, 12),
      typeField(type, o + TAG),
    );
    o += TAG;
  }
  const from = o + 2;
  const trailer = endsInTrailer(f, from, end) ? PRP_LEN : 0;
  const to = end - trailer;
  if (type >= FIRST_TYPE) {
    payloadOfEtype(ctx, type, from, to);
  } else {
    const stop = Math.min(from + type, to);
    sets.protocols.llc(ctx, from, stop);
    if (stop < to) {
      push(ctx, data(f, stop, to, "Padding"));
    }
  }
  if (trailer > 0) {
    sets.protocols.prpTrailer(ctx, end);
  }
};

export const PRP_LEN = 6;
export const PRP_SUFFIX = 0x88fb;

/** Whether the last bytes of [from, end) are a PRP trailer: it names their count. */
const endsInTrailer = (f: Uint8Array, from: number, end: number) =>
  end - from >= PRP_LEN &&
  be16(f, end - 2) === PRP_SUFFIX &&
  (be16(f, end - 4) & 0x0fff) === end - from;

/** Hands [at, end) to the dissector of an EtherType, wherever that type was read. */
export function payloadOfEtype(
  ctx: DissectionContext,
  type: number,
  at: number,
  end: number,
): void {
  if (!nests(ctx, at, end)) {
    return;
  }
  const frameId = type === PROFINET && end - at >= 2 ? be16(ctx.f, at) : 0;
  if (frameId >= 0xff00 && frameId <= 0xff43) {
    sets.protocols.ptcp(ctx, at, end, frameId);
    return;
  }
  if (frameId === 0xfc01 || frameId === 0xfe01) {
    sets.protocols.alarm(ctx, at, end, frameId);
    return;
  }
  const oneTooMany = (type === R_TAG || type === HSR) && !takesTag(ctx);
  const dissector = oneTooMany ? undefined : (sets.protocols.etype[type] ?? own(type, end - at));
  if (dissector) {
    dissector(ctx, at, end);
  } else {
    pushNamed(ctx, nameOf(ETYPE, type), at, end);
  }
}

/** The core's own dissector of an EtherType. */
function own(type: number, size: number): Dissector | undefined {
  switch (type) {
    case 0x8847:
    case 0x8848:
      return mpls;
    case R_TAG:
      return size >= RTAG_LEN ? rtag : undefined;
    case 0x0800:
      return sets.core.ipv4;
    case 0x86dd:
      return sets.core.ipv6;
    case 0x0806:
    case 0x8035:
      return arp;
    case 0x88f7:
      return sets.core.ptp;
    case 0x6558:
      return ethernet;
    default:
      return undefined;
  }
}

const rtag: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const type = be16(f, at + 4);
  push(ctx, layer("rtag", "Redundancy tag (802.1CB R-TAG)", at, RTAG_LEN, ["seq"])).children.push(
    field("rsv", "Reserved", hex(be16(f, at), 4), at, 2),
    field("seq", "Sequence number", be16(f, at + 2), at + 2, 2),
    typeField(type, at + 4),
  );
  afterType(ctx, at + 4, end);
};

const labelText = (label: number) => (label < 16 ? `${label} (reserved)` : label);

/** The first byte of an IPv4 header without options. */
const PLAIN_IPV4 = 0x45;

/**
 * The version of the datagram behind a label stack, 0 when there is none. An Ethernet frame of a
 * pseudowire may start with a 4 or 6, too: it has its type where a datagram has its source.
 */
function ipVersion(f: Uint8Array, at: number, end: number): number {
  const version = at < end ? (f[at] as number) >> 4 : 0;
  if (f[at] === PLAIN_IPV4 || nameOf(ETYPE, be16(f, at + 12)) === undefined) {
    return version;
  }
  const size = version === 4 ? be16(f, at + 2) : 40 + be16(f, at + 4);
  const header = at + ((f[at] ?? 0) & 15) * 4;
  const sound = size === end - at || (version === 4 && internetChecksum(f, at, header) === 0);
  return sound ? version : 0;
}

const mpls: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const stack = push(ctx, layer("mpls", "MultiProtocol Label Switching Header", at, 0, ["label0"]));
  let o = at;
  for (let i = 0, bottom = false; !bottom && i < MOST_LABELS && o + 4 <= end; i++, o += 4) {
    const label = bits(f, `label${i}`, "MPLS Label", o, 4, 12, 20, { show: labelText });
    label.mask = undefined;
    label.children.push(
      bits(f, "tc", "MPLS Traffic Class", o, 4, 9, 3),
      bits(f, "bos", "MPLS Bottom Of Label Stack", o, 4, 8, 1),
      bits(f, "ttl", "MPLS TTL", o, 4, 0, 8),
    );
    stack.children.push(label);
    bottom = ((f[o + 2] as number) & 1) === 1;
  }
  stack.len = o - at;
  const version = ipVersion(f, o, end);
  const inner = version === 4 ? sets.core.ipv4 : version === 6 ? sets.core.ipv6 : asData;
  inner(ctx, o, end);
};

const arp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < ARP_LEN) {
    push(ctx, data(f, at, end, "Truncated ARP"));
    return;
  }
  const op = be16(f, at + 6);
  const name = nameOf(ARP_OPS, op);
  const title = `Address Resolution Protocol (${name ?? `opcode ${op}`})`;
  push(ctx, layer("arp", title, at, ARP_LEN, ["spa", "tpa"])).children.push(
    field("htype", "Hardware type", be16(f, at), at, 2),
    field("ptype", "Protocol type", hex(be16(f, at + 2), 4), at + 2, 2),
    field("hlen", "Hardware size", f[at + 4], at + 4, 1),
    field("plen", "Protocol size", f[at + 5], at + 5, 1),
    field("op", "Opcode", name ? `${name} (${op})` : op, at + 6, 2),
    field("sha", "Sender MAC address", mac(f, at + 8), at + 8, 6),
    field("spa", "Sender IP address", ip4(f, at + 14), at + 14, 4),
    field("tha", "Target MAC address", mac(f, at + 18), at + 18, 6),
    field("tpa", "Target IP address", ip4(f, at + 24), at + 24, 4),
  );
  if (at + ARP_LEN < end) {
    push(ctx, data(f, at + ARP_LEN, end, "Padding"));
  }
};

//  ARINC 664: destination 03:00:00:00 and the virtual link; source 02:00:00, network, equipment
//  and interface. The frame's last byte is a sequence number.

const NETWORKS: Names = [undefined, "A", "B"];

function interfaceText(bitsOfNetwork: number): string {
  const name = nameOf(NETWORKS, bitsOfNetwork);
  const digits = bitsOfNetwork.toString(2).padStart(3, "0");
  return `${name ? `Network ${name}` : "unknown"} (${digits})`;
}

function afdx(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const link = be16(f, at + 4);
  const network = (f[at + 11] as number) >> 5;
  const networkName = nameOf(NETWORKS, network) ?? `? (${network})`;
  const title = `AFDX (ARINC 664 part 7), VL ${link}, network ${networkName}`;
  const made = push(ctx, layer("afdx", title, at, 12));
  made.children.push(field("vl", "Virtual link ID", link, at + 4, 2));
  if (be16(f, at + 6) !== 0x0200 || f[at + 8] !== 0) {
    const text = `${mac(f, at + 6)} [not an AFDX address: the source does not start 02:00:00]`;
    made.children.push(field("bad", "Source address", text, at + 6, 3));
  }
  made.children.push(
    field("netid", "Network ID", f[at + 9], at + 9, 1),
    field("equip", "Equipment ID", f[at + 10], at + 10, 1),
    bits(f, "iface", "Interface (network)", at + 11, 1, 5, 3, { show: interfaceText }),
  );
  ctx.afdx = { layer: made, end, link };
}

/**
 * Closes an AFDX frame whose IPv4 datagram (its header at `ip`) ends at `stop`: the addresses are
 * checked against the virtual link, and the frame's last byte is its sequence number.
 */
export function afdxTail(ctx: DissectionContext, ip: number, stop: number, end: number): void {
  const { f, afdx: frame } = ctx;
  if (!frame) {
    return;
  }
  const dst = ip + 16;
  const own = be16(f, dst) === 0xe0e0 && be16(f, dst + 2) === frame.link;
  const verdict = own ? "(224.224 and the VL)" : "[does not carry the VL ID]";
  frame.layer.children.push(
    bits(f, "part", "Partition ID (IP source)", ip + 15, 1, 0, 5),
    field("vlip", "IP destination", `${ip4(f, dst)} ${verdict}`, dst, 4),
  );
  if (stop < end - 1) {
    push(ctx, data(f, stop, end - 1, "Padding"));
  }
  const sequence = f[end - 1] as number;
  const shown = sequence === 0 ? "0 (after a reset)" : sequence;
  push(ctx, layer("afdx_sn", `AFDX sequence number: ${sequence}`, end - 1, 1)).children.push(
    field("sn", "Sequence number", shown, end - 1, 1),
  );
}
