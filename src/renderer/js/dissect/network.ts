/*
 * Dissects IPv4 and IPv6 headers into layers and passes what they carry to the dissector of the
 * protocol inside. Both limit the datagram by its length field and by the region's end, and both
 * settle which addresses the transport checksum covers, since routing and mobility can put these
 * outside the fixed header. `transport` then picks a dissector by protocol number, which can lead
 * back here for IP within IP. Positions are absolute offsets into the frame, and `end` is
 * exclusive.
 */
import { internetChecksum } from "../../../core/shared/frame/checksum.ts";
import { be16, be32, hex, ip4, ip6, type Names, named, nameOf } from "./bytes.ts";
import { afdxTail, PRP_LEN, PRP_SUFFIX } from "./link.ts";
import { IPPROTO, protocolText, pushNamed, wordsText } from "./names.ts";
import {
  bits,
  checked,
  type DissectionContext,
  type Dissector,
  data,
  field,
  layer,
  lenOf,
  push,
} from "./nodes.ts";
import { type CoreEntries, type IpDissector, nests, sets } from "./sets.ts";
import { icmp, icmp6, tcp, udp } from "./transport.ts";
import { gre } from "./tunnels.ts";

const IPV4_LEN = 20;
const IPV6_LEN = 40;

/**
 * The index is the value of the two bits, which is why ECT(1) stands before ECT(0).
 */
const ECN: Names = ["Not-ECT", "ECT(1)", "ECT(0)", "CE"];

const ecnText = (ecn: number) => named(ECN, ecn);
/**
 * The upper six bits are the DSCP and the lower two the ECN: 0xb8 gives DSCP 46, ECN 0.
 */
const classText = (value: number) => `${hex(value, 2)} (DSCP ${value >> 2}, ECN ${value & 3})`;
const times8 = (value: number) => value * 8;
const flowText = (flow: number) => hex(flow, 5);

/** What stands after a datagram: padding, and perhaps a PRP trailer at the region's end. */
function afterDatagram(ctx: DissectionContext, stop: number, end: number): void {
  const { f } = ctx;
  // The suffix alone could be padding or the datagram's own bytes. Without the check of the
  // length, `padded` could fall before `stop`.
  const marked = end - stop >= PRP_LEN && be16(f, end - 2) === PRP_SUFFIX;
  const padded = marked ? end - PRP_LEN : end;
  if (stop < padded) {
    push(ctx, data(f, stop, padded, "Padding"));
  }
  // When the protocol set doesn't take the trailer, its bytes are shown as padding, so that they
  // don't vanish from the layers.
  if (marked && !sets.protocols.prpTrailer(ctx, end)) {
    push(ctx, data(f, padded, end, "Padding"));
  }
}

/**
 * The flags are the top three bits, so 0x4000 gives "0x2, Don't fragment"; the 13 bits below are
 * the fragment offset.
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
function routedTo(f: Uint8Array, from: number, to: number): number | undefined {
  let at = from;
  // A source route needs three bytes to be read at all: type, length and pointer. Type 0 ends the
  // list.
  while (at + 3 <= to && f[at] !== 0) {
    // Type 1 is a single byte without a length. Other lengths count their own two leading bytes,
    // and the minimum of 2 keeps the loop moving when the length is 0.
    const size = f[at] === 1 ? 1 : Math.max(2, f[at + 1] as number);
    if (f[at] === LOOSE_ROUTE || f[at] === STRICT_ROUTE) {
      const next = f[at + 2] as number;
      // Seven bytes are the three leading ones and one address. The pointer exceeds the length
      // once the route is used up: with length 11, pointer 4 gives the last address at `at + 7`,
      // and pointer 12 gives undefined. An option that runs past `to` gives undefined too.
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
  // Takes the frame as an argument and keeps only positions, so it can be computed over another
  // copy of the bytes.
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
  // The total length is counted from the header's first byte, so its region starts at `at`. The
  // header checksum is judged only if all `ihl` bytes lie in the region.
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

  // A total below the header length is raised to it: with total 4 and `ihl` 20 the payload is
  // empty. A total beyond the region is cut at `end`.
  const stop = Math.min(end, at + Math.max(total, ihl));
  // Options may themselves be cut off, and then the payload starts and ends at `stop`.
  const from = Math.min(at + ihl, stop);
  const offset = (flags & 0x1fff) * 8;
  // A later fragment starts in the middle of the payload, so its first bytes are no transport
  // header.
  if (offset > 0) {
    push(ctx, data(f, from, stop, `Fragment (offset ${offset})`));
  } else {
    const dst = routedTo(f, at + IPV4_LEN, from) ?? at + 16;
    const addresses = { v6: false, src: at + 12, dst, addrLen: 4 };
    // `total - ihl` is the length that the header claims, not the bytes at hand; `transport`
    // compares the two. It is negative when the total is less than the header.
    transport(ctx, proto, from, stop, addresses, total - ihl, (flags & 0x2000) !== 0);
  }
  if (stop < end) {
    // The AFDX tail belongs to the region whose end the context holds; a datagram in a region with
    // another end gets the ordinary padding.
    if (ctx.afdx?.end === end) {
      afdxTail(ctx, at, stop, end);
    } else {
      afterDatagram(ctx, stop, end);
    }
  }
};

const HOP_BY_HOP = 0;
const ROUTING = 43;
const FRAGMENT = 44;
const AUTHENTICATION = 51;
const DESTINATION = 60;
/**
 * Limits the walk along the chain; whatever the next header is after eight goes to `transport`.
 */
const MOST_EXTENSIONS = 8;

const isExtension = (next: number) =>
  next === HOP_BY_HOP ||
  next === ROUTING ||
  next === FRAGMENT ||
  next === AUTHENTICATION ||
  next === DESTINATION;

function extensionSize(f: Uint8Array, header: number, at: number): number {
  const count = f[at + 1] as number;
  // A Fragment header has a fixed size. The authentication header counts words of 4 bytes less
  // two, the others units of 8 bytes beyond the first: a count of 2 means 16 bytes in the former
  // and 24 in the latter.
  return header === FRAGMENT ? 8 : header === AUTHENTICATION ? (count + 2) * 4 : (count + 1) * 8;
}

/**
 * Where a Routing header with segments left keeps the final destination, over which the transport
 * checksum was made: 0 when it holds none in full, undefined when the packet has arrived.
 */
function finalDestination(f: Uint8Array, at: number, size: number): number | undefined {
  const [type, left] = [f[at + 2], f[at + 3]];
  if (left === 0) {
    return undefined;
  }
  // Less than 8 leading bytes and one address of 16. The result 0 can't be mistaken for a
  // position, since an address here lies behind the IPv6 header.
  if (size < 24) {
    return 0;
  }
  // Segment routing lists the last segment first, the source route of type 0 last.
  return type === 4 || type === 2 ? at + 8 : type === 0 ? at + size - 16 : 0;
}

const HOME_ADDRESS = 0xc9;

/**
 * Where a Destination Options header names the home address of a mobile sender, which stands for its
 * address in the transport checksum; undefined without one.
 */
function homeAddress(f: Uint8Array, at: number, to: number): number | undefined {
  // The options start behind the next header and length bytes.
  let o = at + 2;
  while (o + 2 <= to && f[o] !== HOME_ADDRESS) {
    // Type 0 is one byte of padding without a length; other lengths leave out their own two
    // leading bytes.
    o += f[o] === 0 ? 1 : 2 + (f[o + 1] as number);
  }
  // Type, length and address take 18 bytes. The test also fails when the loop ran out without
  // finding the option.
  return o + 18 <= to ? o + 2 : undefined;
}

function pushExtension(ctx: DissectionContext, header: number, at: number, size: number): void {
  const { f } = ctx;
  // Each number that `isExtension` accepts has a name in IPPROTO.
  const title = `IPv6 ${nameOf(IPPROTO, header)} header`;
  const { children } = push(ctx, layer("ext", title, at, size));
  children.push(field("nxt", "Next header", protocolText(f[at] as number), at, 1));
  if (header === FRAGMENT) {
    // The offset sits above three low bits, so masking them off gives bytes without multiplying:
    // 0x0008 is offset 8.
    const word = be16(f, at + 2);
    children.push(
      field("offset", "Offset", word & 0xfff8, at + 2, 2),
      field("m", "More fragments", word & 1 ? "yes" : "no", at + 3, 1),
      field("ident", "Identification", hex(be32(f, at + 4), 8), at + 4, 4),
    );
  }
}

export const ipv6: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < IPV6_LEN || (f[at] as number) >> 4 !== 6) {
    push(ctx, data(f, at, end, "Not an IPv6 header"));
    return;
  }
  const plen = be16(f, at + 4);
  let next = f[at + 6] as number;
  // The class crosses a byte boundary, so it is read from the first four bytes as one word:
  // version in the top 4 bits, class in the next 8, flow label in the low 20.
  const service = bits(f, "tc", "Traffic class", at, 4, 20, 8, { hex: true, show: classText });
  service.children.push(
    bits(f, "dscp", "Differentiated services codepoint", at, 4, 22, 6),
    bits(f, "ecn", "Explicit congestion notification", at, 4, 20, 2, { show: ecnText }),
  );
  push(
    ctx,
    layer("ipv6", "Internet Protocol Version 6", at, IPV6_LEN, ["src", "dst"]),
  ).children.push(
    bits(f, "version", "Version", at, 1, 4, 4),
    service,
    bits(f, "flow", "Flow label", at, 4, 0, 20, { hex: true, show: flowText }),
    // The region starts with the header, so that a transport put in behind it counts.
    lenOf(field("plen", "Payload length", plen, at + 4, 2), "be16", at, at + IPV6_LEN + plen),
    field("nxt", "Next header", protocolText(next), at + 6, 1),
    field("hlim", "Hop limit", f[at + 7], at + 7, 1),
    field("src", "Source address", ip6(f, at + 8), at + 8, 16),
    field("dst", "Destination address", ip6(f, at + 24), at + 24, 16),
  );

  const stop = Math.min(end, at + IPV6_LEN + plen);
  let o = at + IPV6_LEN;
  let src = at + 8;
  let dst = at + 24;
  let partial = false;
  // Eight bytes must be left, so that the type, length and fragment fields read below lie within
  // the datagram.
  for (let n = 0; n < MOST_EXTENSIONS && isExtension(next) && o + 8 <= stop; n++) {
    const header = next;
    const size = extensionSize(f, header, o);
    pushExtension(ctx, header, o, size);
    next = f[o] as number;
    if (header === FRAGMENT) {
      const word = be16(f, o + 2);
      if (word & 0xfff8) {
        push(ctx, data(f, o + size, stop, "Fragment"));
        return;
      }
      // Once set, `partial` stays set: a later header can't make up for missing data or an unknown
      // address.
      partial ||= (word & 1) === 1;
    } else if (header === ROUTING) {
      // Undefined keeps the address found so far, while 0 replaces it and marks the checksum as
      // one that can't be judged.
      dst = finalDestination(f, o, Math.min(size, stop - o)) ?? dst;
      partial ||= dst === 0;
    } else if (header === DESTINATION) {
      src = homeAddress(f, o, Math.min(o + size, stop)) ?? src;
    }
    // A header that claims more than is left ends at `stop`, so the transport region can't start
    // behind its end.
    o = Math.min(o + size, stop);
  }
  const addresses = { v6: true, src, dst, addrLen: 16 };
  // What the payload length leaves after the extensions: a length of 18 with 8 bytes of options
  // gives 10.
  transport(ctx, next, o, stop, addresses, at + IPV6_LEN + plen - o, partial);
  if (stop < end) {
    afterDatagram(ctx, stop, end);
  }
};

/** The core's own dissectors of IP protocols. */
const TRANSPORTS = new Map<number, IpDissector>([
  [6, tcp],
  [17, udp],
  [1, (ctx, at, end, _pseudo, whole) => icmp(ctx, at, end, whole)],
  [58, icmp6],
  [47, gre],
  [4, ipv4],
  [41, ipv6],
]);

/** Hands [at, end) to the dissector of an IP protocol. */
export const transport: CoreEntries["transport"] = (
  ctx,
  proto,
  at,
  end,
  addresses,
  segLen,
  fragmented = false,
) => {
  // Stands before every way on, the recursion through the authentication header included; when
  // `nests` refuses, nothing is pushed here.
  if (!nests(ctx, at, end)) {
    return;
  }
  // A checksum can be judged only if the whole segment is at hand: no fragment, no negative
  // length, and none that reaches past `end`.
  const whole = !fragmented && segLen >= 0 && at + segLen <= end;
  if (proto === AUTHENTICATION) {
    // The inner length is taken from the region itself and would look complete, so a cut or
    // fragmented packet has to be passed on through the last argument.
    sets.protocols.ah(ctx, at, end, (next, from, to) =>
      transport(ctx, next, from, to, addresses, to - from, !whole),
    );
    return;
  }
  // The core's own dissectors take precedence over those of the protocol set.
  const dissector = TRANSPORTS.get(proto) ?? sets.protocols.ipproto[proto];
  if (dissector) {
    const { v6, src, dst, addrLen } = addresses;
    dissector(ctx, at, end, { v6, src, dst, addrLen, proto, l4: at, l4Len: segLen }, whole);
  } else {
    pushNamed(ctx, nameOf(IPPROTO, proto), at, end);
  }
};
