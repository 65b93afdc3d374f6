/*
 * Reads an Ethernet header and whatever tags follow it, then picks a dissector for the payload by
 * its type. `ethernet` and `rtag` both hand over to `afterType` at the offset of a type field, not
 * behind it, and `afterType` goes on to `payloadOfEtype`, which may lead back to either of them.
 * The layers pushed so far serve as the memory of how many tags were read. A small type is a
 * length instead and leads to LLC and padding.
 */
import { afdx } from "./afdx.ts";
import { arp } from "./arp.ts";
import { be16, be32, hex, mac, type Names, named, nameOf } from "./bytes.ts";
import { mpls } from "./mpls.ts";
import { baseKey, ETYPE, FIRST_TYPE, isTag, pushNamed, typeText } from "./names.ts";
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
import { endsInTrailer, PRP_LEN } from "./padding.ts";
import { nests, sets } from "./sets.ts";

// Ethernet: IEEE 802.3, its tags IEEE 802.1Q and 802.1CB.

const HEADER = 14;
/**
 * Counted from behind the tag's own type: two bytes of control information and the type that
 * follows.
 */
const TAG = 4;
const RTAG_LEN = 6;
const MOST_TAGS = 4;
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

const priorityText = (pcp: number) => named(PRIORITIES, pcp);
const deiText = (dei: number) => (dei ? "Eligible" : "Ineligible");

/**
 * A length that grew beyond this would be read as a type, so an edit that needs more is refused.
 */
const SHORT = { most: FIRST_TYPE - 1 };

/** The type at an offset, which is a length when it is small: of what follows it. */
const typeField = (type: number, at: number) =>
  type < FIRST_TYPE
    ? lenOf(field("length", "Length", type, at, 2), "be16", at + 2, at + 2 + type, SHORT)
    : field("type", "Type", typeText(type), at, 2);

const TAG_KEYS = new Set(["vlan", "rtag", "hsr"]);

/** Whether one more tag may stand behind those that the frame's header has had so far. */
function takesTag({ layers }: DissectionContext): boolean {
  // Counts the unbroken run of tags at the end: eth, vlan, rtag gives 3 - 1 - 0 = 2, so one more
  // may come. A new Ethernet header in a tunnel starts the count afresh.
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
  const type = be16(f, at + 12);
  if (type < FIRST_TYPE) {
    eth.name = "IEEE 802.3 Ethernet";
  } else if (!ctx.afdx && be32(f, at) === 0x03000000) {
    afdx(ctx, at, end);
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
  // `o` stays on the field that `type` was read from, so a tag needs that field's two bytes and
  // four more.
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
  // The trailer is cut off before the payload is read, or it would pass for padding or data; its
  // layer is pushed last.
  const trailer = endsInTrailer(f, from, end) ? PRP_LEN : 0;
  const to = end - trailer;
  if (type >= FIRST_TYPE) {
    payloadOfEtype(ctx, type, from, to);
  } else {
    // The length may claim more than the frame has; what it leaves over is padding.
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
  // 0 stands for no frame ID and falls in none of the ranges below.
  const frameId = type === PROFINET && end - at >= 2 ? be16(ctx.f, at) : 0;
  if (frameId >= 0xff00 && frameId <= 0xff43) {
    sets.protocols.ptcp(ctx, at, end, frameId);
    return;
  }
  if (frameId === 0xfc01 || frameId === 0xfe01) {
    sets.protocols.alarm(ctx, at, end, frameId);
    return;
  }
  // VLAN tags were counted in `afterType`, but these two arrive here as types of their own. One
  // beyond the limit is shown by name only.
  const oneTooMany = (type === R_TAG || type === HSR) && !takesTag(ctx);
  // An entry in the protocol set goes before the core's own dissector.
  const dissector = oneTooMany ? undefined : (sets.protocols.etype[type] ?? own(type, end - at));
  if (dissector) {
    dissector(ctx, at, end);
  } else {
    pushNamed(ctx, nameOf(ETYPE, type), at, end);
  }
}

/** The core's own dissector of an EtherType. */
export function own(type: number, size: number): Dissector | undefined {
  switch (type) {
    case 0x8847:
    case 0x8848:
      return mpls;
    case R_TAG:
      // `rtag` reads all six bytes unchecked, so a shorter rest must not reach it.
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
  // The tag's last two bytes are a type field, so further tags or a length may follow.
  afterType(ctx, at + 4, end);
};
