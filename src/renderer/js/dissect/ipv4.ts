/*
 * Shows an IPv4 datagram as a layer of header fields, then hands what the header carries to the
 * transport dissector or, for a later fragment, shows it as data. The header length says where the
 * payload starts and the total length where it ends, both cut to the bytes at hand. Source and
 * destination go on as offsets into the frame, not as values. Bytes behind the datagram are dealt
 * with last, so their layers follow the payload's.
 */
import { internetChecksum } from "../../../core/shared/frame/checksum.ts";
import { afdxTail } from "./afdx.ts";
import { be16, hex, ip4, type Names, named } from "./bytes.ts";
import { protocolText, wordsText } from "./names.ts";
import { bits, checked, type Dissector, data, field, layer, lenOf, push } from "./nodes.ts";
import { afterDatagram } from "./padding.ts";
import { sets } from "./sets.ts";

// IPv4: RFC 791.

const IPV4_LEN = 20;

/**
 * Indexed by the two-bit value, which puts ECT(1) before ECT(0): 1 is ECT(1), 2 is ECT(0).
 */
const ECN: Names = ["Not-ECT", "ECT(1)", "ECT(0)", "CE"];

export const ecnText = (ecn: number) => named(ECN, ecn);
/**
 * A value of 0xb8 reads as DSCP 46, ECN 0.
 */
export const classText = (value: number) =>
  `${hex(value, 2)} (DSCP ${value >> 2}, ECN ${value & 3})`;
const times8 = (value: number) => value * 8;

/**
 * The three flags are the word's top bits: 0x4000 shifts down to 2 and adds "Don't fragment".
 */
function flagsText(word: number): string {
  const df = word & 0x4000 ? ", Don't fragment" : "";
  const mf = word & 0x2000 ? ", More fragments" : "";
  return `${hex(word >> 13, 1)}${df}${mf}`;
}

const LOOSE_ROUTE = 131;
const STRICT_ROUTE = 137;

/**
 * Where a source route among the options of [from, to) keeps the final destination, over which the
 * transport checksum was made; undefined without one, and when the packet has arrived.
 */
export function routedTo(f: Uint8Array, from: number, to: number): number | undefined {
  let at = from;
  while (at + 3 <= to && f[at] !== 0) {
    // A no-operation option is one byte without a length. The minimum of 2 keeps the walk moving
    // when a length byte says 0.
    const size = f[at] === 1 ? 1 : Math.max(2, f[at + 1] as number);
    if (f[at] === LOOSE_ROUTE || f[at] === STRICT_ROUTE) {
      const next = f[at + 2] as number;
      // The pointer counts from 1 and exceeds the size once the route is used up. With size 7,
      // pointer 4 gives the address at `at + 3`, and pointer 8 gives undefined.
      return size >= 7 && next < size && at + size <= to ? at + size - 4 : undefined;
    }
    at += size;
  }
  return undefined;
}

export const ipv4: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < IPV4_LEN || (f[at] as number) >> 4 !== 4) {
    push(ctx, data(f, at, end, "Not an IPv4 header"));
    return;
  }
  // A header length below the smallest header is a wrong length, not a shorter header.
  const ihl = Math.max(IPV4_LEN, ((f[at] as number) & 15) * 4);
  const dsfield = f[at + 1] as number;
  const total = be16(f, at + 2);
  const id = be16(f, at + 4);
  const flags = be16(f, at + 6);
  const proto = f[at + 9] as number;
  const headerSum = (frame: Uint8Array) => internetChecksum(frame, at, at + ihl, at + 10);

  const service = field("dsfield", "Differentiated services", classText(dsfield), at + 1, 1);
  service.children.push(
    bits(f, "dscp", "Differentiated services codepoint", at + 1, 1, 2, 6),
    bits(f, "ecn", "Explicit congestion notification", at + 1, 1, 0, 2, { show: ecnText }),
  );
  const flagField = field("flags", "Flags", flagsText(flags), at + 6, 2);
  flagField.children.push(
    bits(f, "rsv", "Reserved bit", at + 6, 1, 7, 1),
    bits(f, "df", "Don't fragment", at + 6, 1, 6, 1),
    bits(f, "mf", "More fragments", at + 6, 1, 5, 1),
  );
  const { children } = push(
    ctx,
    layer("ip", "Internet Protocol Version 4", at, ihl, ["src", "dst"]),
  );
  children.push(
    bits(f, "version", "Version", at, 1, 4, 4),
    bits(f, "ihl", "Header length", at, 1, 0, 4, { scale: 4, show: wordsText }),
    service,
    lenOf(field("len", "Total length", total, at + 2, 2), "be16", at, at + total),
    field("id", "Identification", `${hex(id, 4)} (${id})`, at + 4, 2),
    flagField,
    bits(f, "frag", "Fragment offset", at + 6, 2, 0, 13, { scale: 8, show: times8 }),
    field("ttl", "Time to live", f[at + 8], at + 8, 1),
    field("proto", "Protocol", protocolText(proto), at + 9, 1),
    checked("checksum", "Header checksum", f, at + 10, ihl <= end - at, headerSum),
    field("src", "Source address", ip4(f, at + 12), at + 12, 4),
    field("dst", "Destination address", ip4(f, at + 16), at + 16, 4),
  );
  if (ihl > IPV4_LEN) {
    const n = ihl - IPV4_LEN;
    children.push(field("options", "Options", `${n} bytes`, at + IPV4_LEN, n));
  }

  // A total length below the header's, such as 0, must not put the end inside the header; the
  // payload is then empty.
  const stop = Math.min(end, at + Math.max(total, ihl));
  const from = Math.min(at + ihl, stop);
  // The low 13 bits count in eights: 0x20b9 gives 185 * 8 = 1480.
  const offset = (flags & 0x1fff) * 8;
  if (offset > 0) {
    push(ctx, data(f, from, stop, `Fragment (offset ${offset})`));
  } else {
    const dst = routedTo(f, at + IPV4_LEN, from) ?? at + 16;
    const addresses = { v6: false, src: at + 12, dst, addrLen: 4 };
    // The length passed on is the declared one, which exceeds `stop - from` when the frame was cut
    // short.
    sets.core.transport(ctx, proto, from, stop, addresses, total - ihl, (flags & 0x2000) !== 0);
  }
  if (stop < end) {
    // A datagram inside another ends before the AFDX frame does, so the tail is left to the outer
    // one.
    if (ctx.afdx?.end === end) {
      afdxTail(ctx, at, stop, end);
    } else {
      afterDatagram(ctx, stop, end);
    }
  }
};
