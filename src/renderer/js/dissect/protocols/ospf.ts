/*
 * Shows an OSPF packet of version 2 or 3. Both share the first 14 bytes, and the version then
 * picks the checksum rule, the rest of the header and the Hello layout. Each call of `readSpec`
 * gives the offset where the next part starts, so the steps must stay in order. Only a Hello has
 * its body read; other types show it as data.
 */
import { internetChecksum, l4Checksum } from "../../../../core/shared/frame/checksum.ts";
import { be16, hex, ip4, type Names, nameOf } from "../bytes.ts";
import { checked, data, type FrameNode, field, layer, push } from "../nodes.ts";
import { type Family, type IpDissector, type PseudoHeader, segmentOf } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Open Shortest Path First: version 2 by RFC 2328, version 3 by RFC 5340.
//
//  Packet     version 1 | type 1 | length 2, all of it | router 4 | area 4 | checksum 2 | …
//  Version 2  authentication type 2 | authentication 8 | …
//  Version 3  instance 1 | reserved 1 | …

const OSPF_T: Names = [
  undefined,
  "Hello Packet",
  "DB Description",
  "LS Request",
  "LS Update",
  "LS Acknowledge",
];
const HELLO = 1;

const HEADER: readonly SpecRow[] = [
  ["ver", "Version", 1],
  ["type", "Message Type", 1, "u", { map: OSPF_T }],
  ["len", "Packet Length", 2, "u", { len: (at, _f, length) => [at - 2, at - 2 + length] }],
  ["rid", "Source OSPF Router", 4, "ip4"],
  ["area", "Area ID", 4, "ip4"],
];

/**
 * Twelve bytes of common rows, the checksum, the authentication type and its eight bytes of data.
 */
const V2_LEN = 24;
const v2Auth = (type: number): readonly SpecRow[] => [
  ["autype", "Auth Type", 2],
  ["auth", type === 0 ? "Auth Data (none)" : "Auth Data", 8, "bytes"],
];
/**
 * These 20 bytes follow the header, so the list of neighbours starts at offset 44.
 */
const V2_HELLO: readonly SpecRow[] = [
  ["mask", "Network Mask", 4, "ip4"],
  ["hello", "Hello Interval", 2],
  ["opts", "Options", 1, "hex"],
  ["prio", "Router Priority", 1],
  ["dead", "Router Dead Interval", 4],
  ["dr", "Designated Router", 4, "ip4"],
  ["bdr", "Backup Designated Router", 4, "ip4"],
];

const V3_INSTANCE: readonly SpecRow[] = [
  ["inst", "Instance ID", 1],
  ["rsv", "Reserved", 1],
];
/**
 * Also 20 bytes, but in another order, with three bytes of options and a dead interval of two
 * bytes, not four.
 */
const V3_HELLO: readonly SpecRow[] = [
  ["ifid", "Interface ID", 4],
  ["prio", "Router Priority", 1],
  ["opts", "Options", 3, "hex"],
  ["hello", "Hello Interval", 2],
  ["dead", "Router Dead Interval", 2],
  ["dr", "Designated Router", 4, "ip4"],
  ["bdr", "Backup Designated Router", 4, "ip4"],
];

const CHECKSUM_AT = 12;
const CRYPTOGRAPHIC = 2;
const MOST_NEIGHBOURS = 16;

/** The checksum of a version 2 packet, which leaves the authentication out. */
function checksum(f: Uint8Array, at: number, end: number): FrameNode {
  const ck = at + CHECKSUM_AT;
  // With cryptographic authentication the sender computes no checksum, so there is nothing to
  // compare.
  if (be16(f, at + 14) === CRYPTOGRAPHIC) {
    return field("checksum", "Checksum", `${hex(be16(f, ck), 4)} [none]`, ck, 2);
  }
  const length = be16(f, at + 2);
  // The sum is taken from whichever frame is passed in, not from `f`. `slice` makes a copy, so
  // clearing the authentication at 16 to 24 does not touch the frame, and zero bytes add nothing
  // to the sum. Offsets in the copy count from the packet's start, hence 0 and CHECKSUM_AT.
  const compute = (frame: Uint8Array) => {
    const packet = frame.slice(at, at + length).fill(0, V2_LEN - 8, V2_LEN);
    return internetChecksum(packet, 0, length, CHECKSUM_AT);
  };
  // The packet must hold its whole header and lie fully within the data; otherwise the sum would
  // cover the wrong bytes.
  const whole = length >= V2_LEN && at + length <= end;
  return checked("checksum", "Checksum", f, ck, whole, compute);
}

/** The checksum of a version 3 packet, which covers the addresses, too; shown without a verdict. */
function v3Checksum(f: Uint8Array, at: number, end: number, pseudo: PseudoHeader): FrameNode {
  const ck = at + CHECKSUM_AT;
  const made = field("checksum", "Checksum", hex(be16(f, ck), 4), ck, 2);
  const length = be16(f, at + 2);
  // The sum needs the IPv6 addresses and every byte of the packet. If one is missing, the field is
  // shown without a way to recompute it.
  if (pseudo.v6 && length > CHECKSUM_AT && at + length <= end) {
    const compute = (frame: Uint8Array) => l4Checksum(frame, segmentOf(pseudo, ck, length));
    made.fix = { at: ck, size: 2, compute };
  }
  return made;
}

function neighbours(f: Uint8Array, made: FrameNode, at: number, end: number): void {
  // The packet holds no count of neighbours: they fill it to its end, four bytes each. A remainder
  // of one to three bytes is left out, and the list ends after 16.
  for (let i = 0, o = at; i < MOST_NEIGHBOURS && o + 4 <= end; i++, o += 4) {
    made.children.push(field(`nb${i}`, "Active Neighbor", ip4(f, o), o, 4));
  }
}

const ospf: IpDissector = (ctx, at, end, pseudo) => {
  const { f } = ctx;
  const version = f[at] ?? 0;
  const type = f[at + 1] ?? 0;
  const title = `Open Shortest Path First v${version}, ${nameOf(OSPF_T, type) ?? type}`;
  // The packet's own length bounds the layer and the body, so what follows the packet, such as the
  // digest of cryptographic authentication, is not read as neighbours.
  const stop = Math.min(at + be16(f, at + 2), end);
  const made = push(ctx, layer("ospf", title, at, stop - at));
  let o = readSpec(f, made, at, end, HEADER);
  if (o + 2 <= end) {
    // Any version but 2 is treated as version 3, here and in the choices below.
    made.children.push(version === 2 ? checksum(f, at, end) : v3Checksum(f, at, end, pseudo));
  }
  // Both uses of `o + 2` see the old `o` and point behind the checksum. The authentication type is
  // read ahead because the label of the row after it depends on it.
  o = readSpec(f, made, o + 2, end, version === 2 ? v2Auth(be16(f, o + 2)) : V3_INSTANCE);
  if (type === HELLO) {
    o = readSpec(f, made, o, stop, version === 2 ? V2_HELLO : V3_HELLO);
    if (version === 2) {
      neighbours(f, made, o, stop);
    }
  } else if (o < stop) {
    made.children.push(data(f, o, stop));
  }
};

export const ospfFamily: Family = {
  ipproto: { 89: ospf },
  short: { ospf: "OSPF" },
};
