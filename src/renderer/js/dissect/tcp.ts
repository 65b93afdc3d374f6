/*
 * Takes a TCP segment apart into one layer of header fields, flags and options, then hands the
 * bytes behind the header to the application dissector chosen with the two ports. The header size
 * is worked out first, since it decides how long the layer is, whether options are read and where
 * the payload starts. The checksum is judged through a function that can be run again on a changed
 * frame.
 */
import { l4Checksum } from "../../../core/shared/frame/checksum.ts";
import { application } from "./application.ts";
import { be16, be32, hex } from "./bytes.ts";
import { portText, wordsText } from "./names.ts";
import {
  BYTES,
  bits,
  checked,
  data,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  push,
} from "./nodes.ts";
import { type IpDissector, segmentOf } from "./sets.ts";

// TCP: RFC 9293.

const TCP_LEN = 20;
/**
 * The header length is a 4-bit count of 32-bit words, at most 60 bytes, which leaves 40 for
 * options. Even a list of one-byte options is therefore walked to its end.
 */
const MOST_OPTIONS = 40;

/**
 * Ordered from the highest bit down; flagNames relies on this when it reverses the names.
 */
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

const reservedText = (value: number) => value || "Not set";

/**
 * Names come out lowest bit first: 0x012 matches ACK and then SYN, and is shown as "SYN, ACK".
 */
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
      // Kind and length take two bytes and each block eight, so a size of 18 gives 2 blocks.
      return `SACK (${Math.max(0, Math.floor((size - 2) / 8))} blocks)`;
    case 8:
      return `Timestamps ${be32(f, at + 2)} / ${be32(f, at + 6)}`;
    default:
      return `kind ${kind}, ${size} bytes`;
  }
}

/**
 * Kinds 0 and 1 are single bytes without a length; any other kind is followed by a length that
 * counts both of those bytes. End of list stops the walk, and bytes behind it get no node of their
 * own.
 */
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
      // The offset in the key keeps repeated no-operations apart.
      options.children.push(field(`nop${o}`, "No-operation", "", o, 1));
      o++;
    } else {
      // A length of 0 or 1 cannot be: the walk moves on past the two bytes that are there.
      const size = Math.min(Math.max(2, f[o + 1] ?? 0), to - o);
      const option = field(`opt${kind}`, "Option", optionText(f, kind, o, size), o, size);
      // Kind and size must both match for the number editor: a kind 2 option of 4 bytes gets it,
      // one of 6 bytes is edited as plain bytes.
      option.ed = OPTION_EDIT.get(`${kind} ${size}`) ?? BYTES;
      options.children.push(option);
      o += size;
    }
  }
  return options;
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
  // The 16-bit word holds the header length in 4 bits, 3 reserved bits and 9 flags, so 0x5012
  // leaves 0x012.
  const flags = be16(f, at + 12) & 0x1ff;
  const flagField = field("flags", "Flags", `${hex(flags, 3)} (${flagNames(flags)})`, at + 12, 2);
  const reserved = { span: 12, show: reservedText };
  flagField.children.push(bits(f, "rsv", "Reserved", at + 12, 2, 9, 3, reserved));
  for (const [key, name, shift] of TCP_BITS) {
    flagField.children.push(bits(f, key, name, at + 12, 2, shift, 1, { span: 12 }));
  }
  // Built once and kept by sumOf, so a later recalculation covers the same segment in whatever
  // frame it is given.
  const segment = segmentOf(pseudo, at + 16);
  const sumOf = (frame: Uint8Array) => l4Checksum(frame, segment);
  // The layer is clipped to the bytes present: a claimed header of 60 bytes with 40 left gives a
  // layer of 40.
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
  // Options are listed only when the whole claimed header lies before the end; a header of 20
  // bytes has none.
  if (size > TCP_LEN && at + size <= end) {
    children.push(tcpOptions(f, at + TCP_LEN, at + size));
  }
  application(ctx, sport, dport, at + size, end, "tcp");
};
