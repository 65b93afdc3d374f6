import { be16, be32 } from "../../../core/shared/frame/bytes.ts";
import { routedTo } from "../dissect/ipv4.ts";
import { isTag } from "../dissect/names.ts";

const ADDRESSES = 12;
const TAG = 4;
const MOST_TAGS = 2;

/** The EtherType behind up to two VLAN tags, and where what it names starts. */
export function etherType(
  frame: Uint8Array,
  skip = 0,
): { readonly etype: number; readonly off: number } | null {
  let off = skip + ADDRESSES + 2;
  if (frame.length < off) {
    return null;
  }
  for (let tags = 0; tags < MOST_TAGS && isTag(be16(frame, off - 2)); tags++) {
    off += TAG;
    if (frame.length < off) {
      return null;
    }
  }
  return { etype: be16(frame, off - 2), off };
}

const IPV4_LEN = 20;
const IPV6_LEN = 40;
const ICMP6 = 58;
const UDP = 17;
const TCP = 6;
const VRRP = 112;

interface IpHeader {
  readonly v6: boolean;
  readonly ip: number;
  /** Where the transport starts. */
  readonly l4: number;
  readonly proto: number;
  readonly laterFragment: boolean;
  /** Where a source route keeps the destination that the transport checksum covers in place of `dst`. */
  readonly routed: number | undefined;
}

/** The frame's IP header, if all that an IP header always has is there. */
function ipHeader(frame: Uint8Array, skip: number): IpHeader | null {
  const { etype = 0, off: ip = 0 } = etherType(frame, skip) ?? {};
  const version = (frame[ip] ?? 0) >> 4;
  if (etype === 0x0800 && version === 4 && frame.length >= ip + IPV4_LEN) {
    const l4 = ip + ((frame[ip] as number) & 15) * 4;
    const laterFragment = (be16(frame, ip + 6) & 0x1fff) !== 0;
    const routed = routedTo(frame, ip + IPV4_LEN, Math.min(l4, frame.length));
    return { v6: false, ip, l4, proto: frame[ip + 9] as number, laterFragment, routed };
  }
  if (etype === 0x86dd && version === 6 && frame.length >= ip + IPV6_LEN) {
    return {
      v6: true,
      ip,
      l4: ip + IPV6_LEN,
      proto: frame[ip + 6] as number,
      laterFragment: false,
      routed: undefined,
    };
  }
  return null;
}

/** Offsets in the transport's header; 0 for what the frame does not have. */
interface TransportFields {
  readonly sport: number;
  readonly dport: number;
  readonly seq: number;
  readonly ck: number;
}

function transportFields(
  frame: Uint8Array,
  { v6, l4, proto, laterFragment }: IpHeader,
): TransportFields {
  const room = laterFragment ? 0 : frame.length - l4;
  if (proto === TCP && room >= 20) {
    return { sport: l4, dport: l4 + 2, seq: l4 + 4, ck: l4 + 16 };
  }
  if (proto === UDP && room >= 8) {
    return { sport: l4, dport: l4 + 2, seq: 0, ck: l4 + 6 };
  }
  const none = { sport: 0, dport: 0, seq: 0, ck: 0 };
  if (v6) {
    return proto === ICMP6 && room >= 4 ? { ...none, ck: l4 + 2 } : none;
  }
  // Its third version covers the addresses, too.
  const covers = proto === VRRP && room >= 8 && (frame[l4] as number) >> 4 === 3;
  return covers ? { ...none, ck: l4 + 6 } : none;
}

/** Where an IP frame has what the generator's table shows; an offset of 0 says that it has none. */
export interface IpFieldMap extends TransportFields {
  readonly v6: boolean;
  readonly ip: number;
  /** Bytes of the IP header. */
  readonly ihl: number;
  readonly addrLen: 4 | 16;
  readonly src: number;
  readonly dst: number;
  readonly routed: number | undefined;
  readonly ipId: number;
  readonly proto: number;
  readonly l4: number;
  /** Bytes that the transport checksum covers, as the IP header says: below 0 when that is wrong. */
  readonly l4Len: number;
  readonly fragment: boolean;
  readonly laterFragment: boolean;
  /** Every checksum that covers the addresses can be written again. */
  readonly addrOk: boolean;
  /** All that the transport checksum covers is in the frame. */
  readonly whole: boolean;
}

/** Next headers whose checksum is written here, or does not cover the addresses. */
const V6_ADDRESSES = new Set([4, TCP, UDP, 41, 47, 50, ICMP6, 59]);
/** DCCP, UDP-Lite and what AH carries cover the addresses by a checksum that nobody writes here. */
const V4_NO_ADDRESSES = new Set([33, 51, 136]);

const SHORTEST = new Map([
  [TCP, 20],
  [UDP, 8],
]);

export function frameFields(frame: Uint8Array, skip = 0): IpFieldMap | null {
  const header = ipHeader(frame, skip);
  if (!header) {
    return null;
  }
  const { v6, ip, l4, proto, laterFragment, routed } = header;
  const ihl = l4 - ip;
  if (ihl < IPV4_LEN || l4 > frame.length) {
    return null;
  }
  const l4Len = v6 ? be16(frame, ip + 4) : be16(frame, ip + 2) - ihl;
  const fragment = !v6 && (be16(frame, ip + 6) & 0x3fff) !== 0;
  return {
    v6,
    ip,
    ihl,
    addrLen: v6 ? 16 : 4,
    src: ip + (v6 ? 8 : 12),
    dst: ip + (v6 ? 24 : 16),
    routed,
    ipId: v6 ? 0 : ip + 4,
    proto,
    l4,
    l4Len,
    fragment,
    laterFragment,
    ...transportFields(frame, header),
    addrOk: v6 ? V6_ADDRESSES.has(proto) : !V4_NO_ADDRESSES.has(proto),
    whole: !fragment && l4Len >= (SHORTEST.get(proto) ?? 4) && l4 + l4Len <= frame.length,
  };
}

/** The IPv4 Identification in decimal; "" where there is none. */
export function ipIdText(frame: Uint8Array, skip = 0): string {
  const at = frameFields(frame, skip)?.ipId;
  return at ? String(be16(frame, at)) : "";
}

/** The TCP sequence number in decimal; "" where there is none. */
export function tcpSeqText(frame: Uint8Array, skip = 0): string {
  const at = frameFields(frame, skip)?.seq;
  return at ? String(be32(frame, at)) : "";
}

/** Where the unit's modifiers find what they change while it sends; 0 for what a frame lacks. */
export interface ModifierLayout {
  /**
   * The address, or the last four bytes of an IPv6 one. A source-routed destination has none: the
   * unit would count it into a transport checksum that does not cover it.
   */
  readonly srcOffset: number;
  readonly dstOffset: number;
  /** The IPv4 header's checksum, and the transport's. */
  readonly ck1Offset: number;
  readonly ck2Offset: number;
  readonly sportOffset: number;
  readonly dportOffset: number;
  readonly ipv6: boolean;
}

const NO_LAYOUT: ModifierLayout = {
  srcOffset: 0,
  dstOffset: 0,
  ck1Offset: 0,
  ck2Offset: 0,
  sportOffset: 0,
  dportOffset: 0,
  ipv6: false,
};

export function layout(frame: Uint8Array, skip = 0): ModifierLayout {
  const header = ipHeader(frame, skip);
  if (!header) {
    return NO_LAYOUT;
  }
  const { v6, ip, proto, routed } = header;
  const { sport, dport, ck } = transportFields(frame, header);
  const ports = { ck2Offset: ck, sportOffset: sport, dportOffset: dport };
  if (!v6) {
    const dstOffset = routed && ck ? 0 : ip + 16;
    return { ...NO_LAYOUT, srcOffset: ip + 12, dstOffset, ck1Offset: ip + 10, ...ports };
  }
  // Behind an extension header stands a checksum that the unit would not find.
  const known = proto === TCP || proto === UDP || proto === ICMP6;
  return known
    ? { ...NO_LAYOUT, srcOffset: ip + 20, dstOffset: ip + 36, ipv6: true, ...ports }
    : { ...NO_LAYOUT, ipv6: true };
}
