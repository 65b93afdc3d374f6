/** Headers with every length and checksum right, each in front of the payload it is given. */

import { fold, sum16 } from "../../core/shared/frame/checksum.ts";
import { type Bytes, cat, u8, u16, u32 } from "./bytes.ts";
import { ip4b, ip6b } from "./plan.ts";

const NONE = Buffer.alloc(0);

/** The message with its Internet checksum at that place, `before` being what else it counts. */
export function summed(message: Buffer, at: number, before = 0): Buffer {
  message.writeUInt16BE(fold(sum16(message, before)), at);
  return message;
}

export interface Tag {
  readonly vid: number;
  readonly pcp?: number;
  readonly dei?: number;
  readonly tpid?: number;
}

/** The Ethernet header alone, its tags outermost first. */
export const eth = (dst: Bytes, src: Bytes, type: number, tags: readonly Tag[] = []): Buffer =>
  cat(
    dst,
    src,
    ...tags.map(({ vid, pcp = 0, dei = 0, tpid = 0x8100 }) =>
      cat(u16(tpid), u16(((pcp & 7) << 13) | ((dei & 1) << 12) | (vid & 0xfff))),
    ),
    u16(type),
  );

const SHORTEST = 60;

/** A frame as long as Ethernet asks, its checksum not counted. */
export const pad60 = (frame: Buffer): Buffer =>
  frame.length < SHORTEST ? cat(frame, Buffer.alloc(SHORTEST - frame.length)) : frame;

export interface Ip4Options {
  readonly id?: number;
  readonly ttl?: number;
  /** Don't fragment. */
  readonly df?: boolean;
  /** More fragments follow. */
  readonly mf?: boolean;
  /** Where a fragment's payload begins in the whole one, in bytes. */
  readonly offset?: number;
  /** In whole words of 4 bytes. */
  readonly options?: Bytes;
}

export function ip4(
  src: string,
  dst: string,
  protocol: number,
  payload: Bytes,
  { id = 0x4000, ttl = 64, df = true, mf = false, offset = 0, options = NONE }: Ip4Options = {},
): Buffer {
  const length = 20 + options.length;
  const header = cat(
    [0x40 | (length / 4), 0],
    u16(length + payload.length),
    u16(id),
    u16((df ? 0x4000 : 0) | (mf ? 0x2000 : 0) | (offset / 8)),
    [ttl, protocol, 0, 0],
    ip4b(src),
    ip4b(dst),
    options,
  );
  return cat(summed(header, 10), payload);
}

export const ip6 = (
  src: string,
  dst: string,
  nextHeader: number,
  payload: Bytes,
  hopLimit = 64,
): Buffer =>
  cat(u32(0x60000000), u16(payload.length), [nextHeader, hopLimit], ip6b(src), ip6b(dst), payload);

/** What a checksum counts of the IP header in front; the form of the addresses tells which one. */
export const pseudoSum = (src: string, dst: string, protocol: number, length: number): number =>
  src.includes(":")
    ? sum16(cat(ip6b(src), ip6b(dst), u32(length), u32(protocol)))
    : sum16(cat(ip4b(src), ip4b(dst), [0, protocol], u16(length)));

/** A UDP datagram between two addresses, IPv4 or IPv6. */
export function udp(
  src: string,
  dst: string,
  sport: number,
  dport: number,
  payload: Bytes,
): Buffer {
  const length = 8 + payload.length;
  const datagram = cat(u16(sport), u16(dport), u16(length), u16(0), payload);
  const sum = fold(sum16(datagram, pseudoSum(src, dst, 17, length)));
  // A field of zero would say that there is no checksum.
  datagram.writeUInt16BE(sum || 0xffff, 6);
  return datagram;
}

const TCP_FLAGS: Readonly<Record<string, number>> = { F: 1, S: 2, R: 4, P: 8, A: 0x10 };

export interface TcpOptions {
  readonly ack?: number;
  /** Letters of F, S, R, P and A, in any order. */
  readonly flags?: string;
  readonly window?: number;
  readonly payload?: Bytes;
  readonly options?: Bytes;
}

/** A TCP segment between two addresses, IPv4 or IPv6. */
export function tcp(
  src: string,
  dst: string,
  sport: number,
  dport: number,
  seq: number,
  { ack = 0, flags = "A", window = 64240, payload = NONE, options = NONE }: TcpOptions = {},
): Buffer {
  const padding = Buffer.alloc(-options.length & 3);
  const words = 5 + (options.length + padding.length) / 4;
  const bits = [...flags].reduce((sum, letter) => sum | (TCP_FLAGS[letter] ?? 0), 0);
  const segment = cat(
    u16(sport),
    u16(dport),
    u32(seq),
    u32(ack),
    [words << 4, bits],
    u16(window),
    u32(0),
    options,
    padding,
    payload,
  );
  return summed(segment, 16, pseudoSum(src, dst, 6, segment.length));
}

/** An ICMP message; `rest` is the second word of its header, such as identifier and sequence. */
export const icmp4 = (type: number, code: number, rest: Bytes, payload: Bytes): Buffer =>
  summed(cat(u8(type), u8(code), u16(0), rest, payload), 2);

export function icmp6(src: string, dst: string, type: number, code: number, body: Bytes): Buffer {
  const message = cat(u8(type), u8(code), u16(0), body);
  return summed(message, 2, pseudoSum(src, dst, 58, message.length));
}

export interface GreOptions {
  readonly checksum?: boolean;
  readonly key?: number;
  readonly sequence?: number;
}

export function gre(
  protocol: number,
  body: Bytes,
  { checksum = false, key, sequence }: GreOptions = {},
): Buffer {
  const packet = cat(
    u16(
      (checksum ? 0x8000 : 0) |
        (key === undefined ? 0 : 0x2000) |
        (sequence === undefined ? 0 : 0x1000),
    ),
    u16(protocol),
    checksum ? u32(0) : NONE,
    key === undefined ? NONE : u32(key),
    sequence === undefined ? NONE : u32(sequence),
    body,
  );
  return checksum ? summed(packet, 4) : packet;
}
