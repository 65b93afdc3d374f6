/*
 * Takes GRE headers apart and hands on what they carry. The flags in the first word decide which
 * optional fields follow, so the size of the header is worked out from them before anything is
 * shown. The protocol type then picks the way on: ERSPAN headers lead to a mirrored Ethernet
 * frame, and other types go to the common EtherType dispatch. Both ways lead through `sets.core`,
 * which has to be filled by then.
 */
import { internetChecksum } from "../../../core/shared/frame/checksum.ts";
import { be16, be32, hex } from "./bytes.ts";
import { typeText } from "./names.ts";
import { bits, type Dissector, data, type FrameNode, field, layer, push } from "./nodes.ts";
import { type IpDissector, sets } from "./sets.ts";

// GRE: RFC 2784 and 2890, its version 1 RFC 2637. Mirrored frames in it (ERSPAN) have no public
// standard.

const GRE_CHECKSUM = 0x8000;
const GRE_KEY = 0x2000;
const GRE_SEQUENCE = 0x1000;
const GRE_ACKNOWLEDGMENT = 0x0080;

/** The flags whose fields follow, 4 bytes each. Only version 1 acknowledges. */
function greFields(word: number): readonly number[] {
  const flags = [GRE_CHECKSUM, GRE_KEY, GRE_SEQUENCE];
  // The low three bits are the version. In other versions the acknowledgment bit adds no field,
  // even when it is set.
  return [...flags, ...((word & 7) === 1 ? [GRE_ACKNOWLEDGMENT] : [])].filter((bit) => word & bit);
}

function greFlags(f: Uint8Array, at: number) {
  const word = be16(f, at);
  const checksum = word & GRE_CHECKSUM ? ", checksum" : "";
  const key = word & GRE_KEY ? ", key" : "";
  const sequence = word & GRE_SEQUENCE ? ", sequence" : "";
  const text = `${hex(word, 4)}${checksum}${key}${sequence}`;
  const flags = field("flags", "Flags and version", text, at, 2);
  flags.children.push(
    bits(f, "c", "Checksum bit", at, 2, 15, 1),
    bits(f, "r", "Routing bit", at, 2, 14, 1),
    bits(f, "k", "Key bit", at, 2, 13, 1),
    bits(f, "s", "Sequence number bit", at, 2, 12, 1),
    bits(f, "ssr", "Strict source route", at, 2, 11, 1),
    bits(f, "recur", "Recursion control", at, 2, 8, 3),
    bits(f, "fl", "Flags (reserved)", at, 2, 3, 5),
    bits(f, "ver", "Version", at, 2, 0, 3),
  );
  return flags;
}

/** The checksum of the header and all that follows. It is shown without a verdict. */
function greChecksum(
  f: Uint8Array,
  at: number,
  end: number,
  ck: number,
  whole: boolean,
): FrameNode {
  const made = field("checksum", "Checksum", hex(be16(f, ck), 4), ck, 2);
  // Reads the frame it is given, not `f`, so the same site serves an edited copy whose sums are
  // being written.
  const compute = (frame: Uint8Array) => internetChecksum(frame, at, end, ck);
  // Without a `fix`, `fixChecksums` finds no site here and leaves the two bytes as they are.
  made.fix = whole ? { at: ck, size: 2, compute } : undefined;
  return made;
}

export const gre: IpDissector = (ctx, at, end, _pseudo, whole) => {
  const { f } = ctx;
  const word = be16(f, at);
  // With the word 0xb000, checksum, key and sequence number are there: 4 + 4 * 3 = 16 bytes.
  const size = 4 + 4 * greFields(word).length;
  if (end - at < size) {
    push(ctx, data(f, at, end, "Truncated GRE"));
    return;
  }
  const type = be16(f, at + 2);
  const { children } = push(
    ctx,
    layer("gre", "Generic Routing Encapsulation", at, size, ["ptype"]),
  );
  children.push(greFlags(f, at), field("ptype", "Protocol type", typeText(type), at + 2, 2));
  // The optional fields stand in a fixed order, so `o` moves on by 4 for each one present and ends
  // where the payload begins.
  let o = at + 4;
  if (word & GRE_CHECKSUM) {
    children.push(greChecksum(f, at, end, o, whole));
    // The checksum takes only two of its four bytes; the other two are skipped.
    o += 4;
  }
  if (word & GRE_KEY) {
    const key = be32(f, o);
    children.push(field("key", "Key", `${hex(key, 8)} (${key})`, o, 4));
    o += 4;
  }
  if (word & GRE_SEQUENCE) {
    children.push(field("seq", "Sequence number", be32(f, o), o, 4));
    o += 4;
  }
  // Header bytes left over here can only be the acknowledgment number, since `size` counted it in
  // version 1 alone.
  if (o < at + size) {
    children.push(field("ack", "Acknowledgment number", be32(f, o), o, 4));
    o += 4;
  }
  if (type === 0x88be && !(word & GRE_SEQUENCE)) {
    // ERSPAN type I: without sequence numbers there is no header before the mirrored frame.
    sets.core.ethernet(ctx, o, end);
  } else if (type === 0x88be && end - o >= 8) {
    erspan2(ctx, o, end);
  } else if (type === 0x22eb && end - o >= 12) {
    erspan3(ctx, o, end);
  } else {
    // An ERSPAN type with too few bytes for its header comes here as well.
    sets.core.payloadOfEtype(ctx, type, o, end);
  }
};

const ERSPAN = "Encapsulated Remote Switch Port Analyzer";

const erspan2: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // The last two numbers of `bits` are the lowest bit and the width: a first word of 0x1064 is
  // version 1 and VLAN 100.
  push(ctx, layer("erspan", `${ERSPAN} (type II)`, at, 8, ["session"])).children.push(
    bits(f, "ver", "Version", at, 2, 12, 4),
    bits(f, "vlan", "VLAN", at, 2, 0, 12),
    bits(f, "cos", "COS", at + 2, 2, 13, 3),
    bits(f, "en", "Encapsulation type", at + 2, 2, 11, 2),
    bits(f, "t", "Truncated", at + 2, 2, 10, 1),
    bits(f, "session", "Session ID", at + 2, 2, 0, 10),
    bits(f, "index", "Index", at + 4, 4, 0, 20),
  );
  sets.core.ethernet(ctx, at + 8, end);
};

const erspan3: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // The lowest bit of the header's last byte tells of 8 more bytes, which makes 20 instead of 12.
  const subheader = ((f[at + 11] as number) & 1) === 1;
  // A subheader that is cut off ends the layer at `end`, so the Ethernet frame behind it never
  // starts beyond the data.
  const size = Math.min(subheader ? 20 : 12, end - at);
  push(ctx, layer("erspan", `${ERSPAN} (type III)`, at, size, ["session"])).children.push(
    bits(f, "ver", "Version", at, 2, 12, 4),
    bits(f, "vlan", "VLAN", at, 2, 0, 12),
    bits(f, "cos", "COS", at + 2, 2, 13, 3),
    bits(f, "bso", "Bad/short/oversized", at + 2, 2, 11, 2),
    bits(f, "t", "Truncated", at + 2, 2, 10, 1),
    bits(f, "session", "Session ID", at + 2, 2, 0, 10),
    field("ts", "Timestamp", be32(f, at + 4), at + 4, 4),
    field("sgt", "Security group tag", be16(f, at + 8), at + 8, 2),
    field("o", "Platform subheader", subheader ? "present (8 bytes)" : "absent", at + 11, 1),
  );
  sets.core.ethernet(ctx, at + size, end);
};
