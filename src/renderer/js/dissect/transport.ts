import { internetChecksum, l4Checksum } from "../../../core/shared/frame/checksum.ts";
import { be16, be32, hex, ip6, type Names, nameOf } from "./bytes.ts";
import { coded, PORTS, pushNamed, wordsText } from "./names.ts";
import {
  BYTES,
  bits,
  CHECKSUM,
  checked,
  type DissectionContext,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  lenOf,
  push,
} from "./nodes.ts";
import { type IpDissector, type PseudoHeader, sets } from "./sets.ts";
import { geneve, vxlan } from "./tunnels.ts";

const TCP_LEN = 20;
const UDP_LEN = 8;
const VXLAN_PORT = 4789;
const GENEVE_PORT = 6081;
const MOST_OPTIONS = 40;

export const TCP_FLAGS: readonly (readonly [mask: number, name: string])[] = [
  [0x100, "NS"],
  [0x80, "CWR"],
  [0x40, "ECE"],
  [0x20, "URG"],
  [0x10, "ACK"],
  [0x08, "PSH"],
  [0x04, "RST"],
  [0x02, "SYN"],
  [0x01, "FIN"],
];

// The acknowledgment flag is `ackf`, since `ack` is the acknowledgment number.
const TCP_BITS: readonly (readonly [key: string, name: string, shift: number])[] = [
  ["ae", "Accurate ECN", 8],
  ["cwr", "Congestion Window Reduced", 7],
  ["ece", "ECN-Echo", 6],
  ["urg", "Urgent", 5],
  ["ackf", "Acknowledgment", 4],
  ["psh", "Push", 3],
  ["rst", "Reset", 2],
  ["syn", "Syn", 1],
  ["fin", "Fin", 0],
];

const portText = (port: number) => {
  const name = nameOf(PORTS, port);
  return name === undefined ? port : `${port} (${name})`;
};

const reservedText = (value: number) => value || "Not set";

function flagNames(flags: number): string {
  const names = TCP_FLAGS.filter(([mask]) => flags & mask).map(([, name]) => name);
  return names.reverse().join(", ") || "none";
}

/** The options that give one number, by kind and size: it is typed alone, in their last bytes. */
const OPTION_EDIT = new Map<string, EditDescriptor>([
  ["2 4", { t: "num", width: 16 }],
  ["3 3", { t: "num", width: 8 }],
]);

function optionText(f: Uint8Array, kind: number, at: number, size: number): string {
  switch (kind) {
    case 2:
      return `MSS ${be16(f, at + 2)}`;
    case 3:
      return `Window scale ${f[at + 2] ?? 0}`;
    case 4:
      return "SACK permitted";
    case 5:
      return `SACK (${Math.max(0, Math.floor((size - 2) / 8))} blocks)`;
    case 8:
      return `Timestamps ${be32(f, at + 2)} / ${be32(f, at + 6)}`;
    default:
      return `kind ${kind}, ${size} bytes`;
  }
}

function tcpOptions(f: Uint8Array, from: number, to: number): FrameNode {
  const options = field("options", "Options", `${to - from} bytes`, from, to - from);
  let o = from;
  for (let i = 0; i < MOST_OPTIONS && o < to; i++) {
    const kind = f[o] as number;
    if (kind === 0) {
      options.children.push(field("eol", "End of option list", "", o, 1));
      break;
    }
    if (kind === 1) {
      options.children.push(field(`nop${o}`, "No-operation", "", o, 1));
      o++;
    } else {
      // A length of 0 or 1 cannot be: the walk moves on past the two bytes that are there.
      const size = Math.min(Math.max(2, f[o + 1] ?? 0), to - o);
      const option = field(`opt${kind}`, "Option", optionText(f, kind, o, size), o, size);
      option.ed = OPTION_EDIT.get(`${kind} ${size}`) ?? BYTES;
      options.children.push(option);
      o += size;
    }
  }
  return options;
}

/** What a checksum at `ck` is made from, the segment being `l4Len` bytes long. */
function segmentOf({ src, dst, addrLen, proto, l4 }: PseudoHeader, ck: number, l4Len: number) {
  return { src, dst, addrLen, proto, l4, l4Len, ck };
}

export const tcp: IpDissector = (ctx, at, end, pseudo, whole) => {
  const { f } = ctx;
  if (end - at < TCP_LEN) {
    push(ctx, data(f, at, end, "Truncated TCP"));
    return;
  }
  // As with IPv4, an offset below the smallest header is a wrong value and not a shorter header.
  const size = Math.max(TCP_LEN, ((f[at + 12] as number) >> 4) * 4);
  const sport = be16(f, at);
  const dport = be16(f, at + 2);
  const flags = be16(f, at + 12) & 0x1ff;
  const flagField = field("flags", "Flags", `${hex(flags, 3)} (${flagNames(flags)})`, at + 12, 2);
  const reserved = { span: 12, show: reservedText };
  flagField.children.push(bits(f, "rsv", "Reserved", at + 12, 2, 9, 3, reserved));
  for (const [key, name, shift] of TCP_BITS) {
    flagField.children.push(bits(f, key, name, at + 12, 2, shift, 1, { span: 12 }));
  }
  const segment = segmentOf(pseudo, at + 16, pseudo.l4Len);
  const sumOf = (frame: Uint8Array) => l4Checksum(frame, segment);
  const { children } = push(
    ctx,
    layer("tcp", "Transmission Control Protocol", at, Math.min(size, end - at), [
      "sport",
      "dport",
      "seq",
    ]),
  );
  children.push(
    field("sport", "Source port", portText(sport), at, 2),
    field("dport", "Destination port", portText(dport), at + 2, 2),
    field("seq", "Sequence number (raw)", be32(f, at + 4), at + 4, 4),
    field("ack", "Acknowledgment number (raw)", be32(f, at + 8), at + 8, 4),
    bits(f, "hl", "Header length", at + 12, 1, 4, 4, { scale: 4, show: wordsText }),
    flagField,
    field("win", "Window", be16(f, at + 14), at + 14, 2),
    checked("checksum", "Checksum", f, at + 16, whole, sumOf),
    field("urg", "Urgent pointer", be16(f, at + 18), at + 18, 2),
  );
  if (size > TCP_LEN && at + size <= end) {
    children.push(tcpOptions(f, at + TCP_LEN, at + size));
  }
  application(ctx, sport, dport, at + size, end, "tcp");
};

/** The checksum of a datagram, which covers what its own length says. */
function udpChecksum(
  f: Uint8Array,
  at: number,
  end: number,
  length: number,
  pseudo: PseudoHeader,
  whole: boolean,
): FrameNode {
  if (!pseudo.v6 && be16(f, at + 6) === 0) {
    const none = field("checksum", "Checksum", "0x0000 [none]", at + 6, 2);
    none.ed = CHECKSUM;
    return none;
  }
  const covered = whole && length >= UDP_LEN && at + length <= end;
  const segment = segmentOf(pseudo, at + 6, length);
  const sumOf = (frame: Uint8Array) => l4Checksum(frame, segment);
  return checked("checksum", "Checksum", f, at + 6, covered, sumOf);
}

export const udp: IpDissector = (ctx, at, end, pseudo, whole) => {
  const { f } = ctx;
  if (end - at < UDP_LEN) {
    push(ctx, data(f, at, end, "Truncated UDP"));
    return;
  }
  const sport = be16(f, at);
  const dport = be16(f, at + 2);
  const length = be16(f, at + 4);
  push(ctx, layer("udp", "User Datagram Protocol", at, UDP_LEN, ["sport", "dport"])).children.push(
    field("sport", "Source port", portText(sport), at, 2),
    field("dport", "Destination port", portText(dport), at + 2, 2),
    lenOf(field("len", "Length", length, at + 4, 2), "be16", at, at + length),
    udpChecksum(f, at, end, length, pseudo, whole),
  );
  const from = at + UDP_LEN;
  const stop = Math.min(end, at + length);
  if (dport === VXLAN_PORT && stop - from >= 8) {
    vxlan(ctx, from, stop);
  } else if (dport === GENEVE_PORT && stop - from >= 8) {
    geneve(ctx, from, stop);
  } else {
    application(ctx, sport, dport, from, stop, "udp");
  }
};

const ICMP4: Names = new Map([
  [0, "Echo (ping) reply"],
  [3, "Destination unreachable"],
  [4, "Source quench"],
  [5, "Redirect"],
  [8, "Echo (ping) request"],
  [9, "Router advertisement"],
  [10, "Router solicitation"],
  [11, "Time exceeded"],
  [12, "Parameter problem"],
  [13, "Timestamp"],
  [14, "Timestamp reply"],
]);

const ICMP6: Names = new Map([
  [1, "Destination unreachable"],
  [2, "Packet too big"],
  [3, "Time exceeded"],
  [4, "Parameter problem"],
  [128, "Echo (ping) request"],
  [129, "Echo (ping) reply"],
  [130, "Multicast listener query"],
  [131, "Multicast listener report"],
  [133, "Router solicitation"],
  [134, "Router advertisement"],
  [135, "Neighbor solicitation"],
  [136, "Neighbor advertisement"],
  [137, "Redirect"],
  [143, "Multicast listener report v2"],
]);

export function icmp(ctx: DissectionContext, at: number, end: number, whole: boolean): void {
  const { f } = ctx;
  if (end - at < 4) {
    push(ctx, data(f, at, end, "Truncated ICMP"));
    return;
  }
  const type = f[at] as number;
  const sumOf = (frame: Uint8Array) => internetChecksum(frame, at, end, at + 2);
  const { children } = push(
    ctx,
    layer("icmp", "Internet Control Message Protocol", at, end - at, ["type"]),
  );
  children.push(
    field("type", "Type", coded(ICMP4, type), at, 1),
    field("code", "Code", f[at + 1], at + 1, 1),
    checked("checksum", "Checksum", f, at + 2, whole, sumOf),
  );
  let o = at + 4;
  if ((type === 8 || type === 0) && end - at >= 8) {
    const ident = be16(f, o);
    children.push(
      field("ident", "Identifier", `${ident} (${hex(ident, 4)})`, o, 2),
      field("seq", "Sequence number", be16(f, o + 2), o + 2, 2),
    );
    o += 4;
  }
  if (o < end) {
    children.push(data(f, o, end));
  }
}

export const icmp6: IpDissector = (ctx, at, end, pseudo, whole) => {
  const { f } = ctx;
  if (end - at < 4) {
    push(ctx, data(f, at, end, "Truncated ICMPv6"));
    return;
  }
  const type = f[at] as number;
  const segment = segmentOf(pseudo, at + 2, pseudo.l4Len);
  const sumOf = (frame: Uint8Array) => l4Checksum(frame, segment);
  const { children } = push(
    ctx,
    layer("icmpv6", "Internet Control Message Protocol v6", at, end - at, ["type"]),
  );
  children.push(
    field("type", "Type", coded(ICMP6, type), at, 1),
    field("code", "Code", f[at + 1], at + 1, 1),
    checked("checksum", "Checksum", f, at + 2, whole, sumOf),
  );
  if ((type === 135 || type === 136) && end - at >= 24) {
    children.push(field("target", "Target address", ip6(f, at + 8), at + 8, 16));
  } else if ((type === 128 || type === 129) && end - at >= 8) {
    children.push(
      field("ident", "Identifier", be16(f, at + 4), at + 4, 2),
      field("seq", "Sequence", be16(f, at + 6), at + 6, 2),
    );
  }
};

const isPtp = (port: number) => port === 319 || port === 320;

const WELL_KNOWN = 1024;
/** Clients take their ports from here on, also those of a service that few know. */
const CLIENTS = 32768;

/**
 * Hands a transport's payload to the dissector of a port: the destination's before the source's,
 * unless a well-known service answers a client.
 */
export function application(
  ctx: DissectionContext,
  sport: number,
  dport: number,
  at: number,
  end: number,
  over: "udp" | "tcp",
): void {
  if (at >= end) {
    return;
  }
  if (over === "udp" && (isPtp(sport) || isPtp(dport))) {
    sets.core.ptp(ctx, at, end);
    return;
  }
  const byPort = sets.protocols[over];
  const answers = sport < WELL_KNOWN && dport >= CLIENTS;
  const dissector = (answers && byPort[sport]) || (byPort[dport] ?? byPort[sport]);
  if (dissector) {
    dissector(ctx, at, end);
  } else {
    pushNamed(ctx, nameOf(PORTS, dport) ?? nameOf(PORTS, sport), at, end);
  }
}
