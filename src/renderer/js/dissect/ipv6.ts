/*
 * Shows an IPv6 header, walks the chain of extension headers behind it and hands the rest to the
 * transport dissector. Each step of the walk takes the next header's number from the first byte of
 * the current one. On the way it gathers what the transport checksum depends on: the offsets of
 * the source and destination that really count, and whether the payload is only partly there. A
 * later fragment ends the walk, and with it the dissection.
 */
import { be16, be32, hex, ip6, nameOf } from "./bytes.ts";
import { classText, ecnText } from "./ipv4.ts";
import { IPPROTO, protocolText } from "./names.ts";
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
import { afterDatagram } from "./padding.ts";
import { sets } from "./sets.ts";

// IPv6: RFC 8200.

const IPV6_LEN = 40;

const flowText = (flow: number) => hex(flow, 5);

const HOP_BY_HOP = 0;
const ROUTING = 43;
const FRAGMENT = 44;
export const AUTHENTICATION = 51;
const DESTINATION = 60;
/**
 * Bounds the walk; a further extension header goes to the transport dissector under its own
 * number.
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
  // The count leaves out two words of four bytes for Authentication and one unit of eight for the
  // others: 4 gives 24 bytes there, 0 gives 8 here.
  return header === FRAGMENT ? 8 : header === AUTHENTICATION ? (count + 2) * 4 : (count + 1) * 8;
}

/**
 * Where a Routing header with segments left keeps the final destination, over which the transport
 * checksum was made: the frame's end when it holds none in full, undefined when the packet has
 * arrived.
 */
function finalDestination(f: Uint8Array, at: number, size: number): number | undefined {
  const [type, left] = [f[at + 2], f[at + 3]];
  if (left === 0) {
    return undefined;
  }
  // Eight bytes of header and one address of 16 are the least that can name a destination.
  if (size < 24) {
    return f.length;
  }
  // Segment routing lists the last segment first, the source route of type 0 last.
  return type === 4 || type === 2 ? at + 8 : type === 0 ? at + size - 16 : f.length;
}

const HOME_ADDRESS = 0xc9;

/**
 * Where a Destination Options header names the home address of a mobile sender, which stands for its
 * address in the transport checksum; undefined without one.
 */
function homeAddress(f: Uint8Array, at: number, to: number): number | undefined {
  // Options start behind the next header and length bytes.
  let o = at + 2;
  while (o + 2 <= to && f[o] !== HOME_ADDRESS) {
    // Option 0 is a single padding byte without a length; the others have two bytes before their
    // data.
    o += f[o] === 0 ? 1 : 2 + (f[o + 1] as number);
  }
  // Type, length and address take 18 bytes. A walk that ran out of options fails this test too, so
  // it needs no check of its own.
  return o + 18 <= to ? o + 2 : undefined;
}

function pushExtension(ctx: DissectionContext, header: number, at: number, size: number): void {
  const { f } = ctx;
  const title = `IPv6 ${nameOf(IPPROTO, header)} header`;
  const { children } = push(ctx, layer("ext", title, at, size));
  children.push(field("nxt", "Next header", protocolText(f[at] as number), at, 1));
  if (header === FRAGMENT) {
    // The offset sits in the upper 13 bits in units of eight, so masking alone gives bytes: 0x05a9
    // is offset 1448 with more to come.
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
  // The traffic class straddles the first two bytes, so it is cut out of the whole 32-bit word.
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
  for (let n = 0; n < MOST_EXTENSIONS && isExtension(next) && o + 8 <= stop; n++) {
    const header = next;
    const size = extensionSize(f, header, o);
    pushExtension(ctx, header, o, size);
    next = f[o] as number;
    if (header === FRAGMENT) {
      const word = be16(f, o + 2);
      // Only the first fragment has the headers that follow; bytes from the middle must not be
      // read as one.
      if (word & 0xfff8) {
        push(ctx, data(f, o + size, stop, "Fragment"));
        return;
      }
      partial ||= (word & 1) === 1;
    } else if (header === ROUTING) {
      dst = finalDestination(f, o, Math.min(size, stop - o)) ?? dst;
      // The frame's length as an offset means that the final destination is unknown, so the
      // payload counts as partial.
      partial ||= dst === f.length;
    } else if (header === DESTINATION) {
      src = homeAddress(f, o, Math.min(o + size, stop)) ?? src;
    }
    // A size that runs past the datagram must not carry `o` beyond its end.
    o = Math.min(o + size, stop);
  }
  const addresses = { v6: true, src, dst, addrLen: 16 };
  // Extension headers count in the payload length: with 100 declared and 8 passed, 92 remain for
  // the transport.
  sets.core.transport(ctx, next, o, stop, addresses, at + IPV6_LEN + plen - o, partial);
  if (stop < end) {
    afterDatagram(ctx, stop, end);
  }
};
