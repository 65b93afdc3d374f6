import { crc32 } from "../../../core/shared/frame/crc32.ts";
import { hex, hexOf, le32, sumText } from "./bytes.ts";
import { ethernet } from "./link.ts";
import { type DissectionContext, data, type FrameNode, field, layer, push } from "./nodes.ts";

// Frames with their preamble, and preempted ones: IEEE 802.3, clause 99 (802.3br).

/**
 * How a frame is held: `true` or a number for a raw one, with its preamble and delimiter before
 * the MAC header and its FCS or mCRC at the end; the number counts the bytes before the header.
 */
export type Raw = boolean | number | undefined;

/** Bytes before the MAC header: 0 for a frame that is not raw. */
export function preLen(raw: Raw): number {
  return raw === true ? 8 : typeof raw === "number" && raw > 0 ? raw : 0;
}

export const TRAILER = 4;
/** A trailer that is not its frame's last has these bits of the CRC turned over. */
const MCRC = 0x0000ffff;

const SMD_E = 0xd5;
const SMD_V = 0x07;
const SMD_R = 0x19;
const SMD_S: readonly number[] = [0xe6, 0x4c, 0x7f, 0xb3];
const SMD_C: readonly number[] = [0x61, 0x52, 0x9e, 0x2a];
/** The fragment counts are written with the codes that also start a preemptable frame. */
const FRAG_COUNT = SMD_S;

/** What a start delimiter says of an IEEE 802.3br mPacket, and where it stands. */
export type Mpacket = { readonly at: number } & (
  | { readonly kind: "e" | "v" | "r" | "x" }
  | { readonly kind: "s"; readonly idx: number }
  | { readonly kind: "c"; readonly idx: number; readonly frag: number }
);

/** The mPacket that a raw frame is, or null when it is not raw or too short to tell. */
export function mpacketOf(frame: Uint8Array, raw: Raw): Mpacket | null {
  const n = preLen(raw);
  if (n === 0 || frame.length < n + TRAILER) {
    return null;
  }
  const last = frame[n - 1] as number;
  const continued = n >= 2 ? SMD_C.indexOf(frame[n - 2] as number) : -1;
  const frag = FRAG_COUNT.indexOf(last);
  if (continued >= 0 && frag >= 0) {
    return { kind: "c", at: n - 2, idx: continued, frag };
  }
  const at = n - 1;
  const started = SMD_S.indexOf(last);
  if (started >= 0) {
    return { kind: "s", at, idx: started };
  }
  return { kind: last === SMD_E ? "e" : last === SMD_V ? "v" : last === SMD_R ? "r" : "x", at };
}

function titleOf(packet: Mpacket): string {
  switch (packet.kind) {
    case "e":
      return "Preamble and start frame delimiter (SFD / SMD-E: express)";
    case "s":
      return `Preamble and SMD-S${packet.idx}: a preemptable frame starts`;
    case "c":
      return `Preamble and SMD-C${packet.idx}: a preempted frame continues, fragment ${packet.frag}`;
    case "v":
      return "Preamble and SMD-V: verify mPacket";
    case "r":
      return "Preamble and SMD-R: respond mPacket";
    case "x":
      return "Preamble and start delimiter";
  }
}

function delimiterName(packet: Mpacket): string {
  switch (packet.kind) {
    case "e":
      return "SFD / SMD-E";
    case "s":
      return `SMD-S${packet.idx}`;
    case "c":
      return `SMD-C${packet.idx}`;
    case "v":
      return "SMD-V";
    case "r":
      return "SMD-R";
    case "x":
      return "unknown";
  }
}

function pushPreamble(ctx: DissectionContext, n: number, packet: Mpacket): void {
  const { f } = ctx;
  const { at, kind } = packet;
  const { children } = push(ctx, layer("preamble", titleOf(packet), 0, n));
  if (at > 0) {
    children.push(field("preamble", "Preamble", hexOf(f, 0, at, " "), 0, at));
  }
  const frame = kind === "e" || kind === "x";
  children.push(
    field(
      "sfd",
      frame ? "Start frame delimiter" : "Start mPacket delimiter",
      `${hex(f[at] as number, 2)} (${delimiterName(packet)})`,
      at,
      1,
    ),
  );
  if (kind === "c") {
    const count = `${hex(f[at + 1] as number, 2)} (${packet.frag})`;
    children.push(field("fragcount", "Fragment count", count, at + 1, 1));
  }
}

/** What tells whether a trailer ends its frame, besides the frame itself. */
export interface TrailerOptions {
  /** The bytes of the fragments before this one, which its CRC covers too. */
  readonly prior?: Uint8Array | null | undefined;
  /** Whether the trailer is an FCS, when the caller knows. */
  readonly final?: boolean | undefined;
}

interface Trailer {
  /** The CRC that an FCS would hold, unless it covers fragments that are not known. */
  readonly crc: number | undefined;
  /** It is an FCS and not an mCRC. */
  readonly last: boolean;
}

function trailerOf(
  f: Uint8Array,
  n: number,
  kind: Mpacket["kind"],
  { prior, final }: TrailerOptions,
): Trailer {
  const end = f.length - TRAILER;
  const before = kind === "c" ? (prior ?? undefined) : undefined;
  const crc = kind === "c" && !before ? undefined : crc32(f, n, end, before);
  if (kind !== "s" && kind !== "c") {
    return { crc, last: kind === "e" || kind === "x" };
  }
  const goesOn = crc !== undefined && le32(f, end) === (crc ^ MCRC) >>> 0;
  return { crc, last: final ?? !goesOn };
}

function trailerText(have: number, want: number | undefined): string {
  return want === undefined
    ? `${hex(have, 8)} [not checked: the fragments before it are not in the table above it]`
    : sumText(have, want, 8);
}

function trailerTitle(kind: Mpacket["kind"], last: boolean): string {
  if (last) {
    return "Frame check sequence";
  }
  return kind === "s" || kind === "c" ? "mCRC: the frame goes on in the next fragment" : "mCRC";
}

function placeOf(kind: "s" | "c", last: boolean): string {
  if (kind === "s") {
    return last ? "the whole frame, not preempted" : "start fragment";
  }
  return last ? "final fragment" : "continuation fragment";
}

function pushTrailer(
  ctx: DissectionContext,
  n: number,
  kind: Mpacket["kind"],
  options: TrailerOptions,
): void {
  const { f } = ctx;
  const end = f.length - TRAILER;
  const { crc, last } = trailerOf(f, n, kind, options);
  const flip = last ? 0 : MCRC;
  const want = crc === undefined ? undefined : (crc ^ flip) >>> 0;
  const trailer = push(ctx, layer("fcs", trailerTitle(kind, last), end, TRAILER, ["fcs"]));
  trailer.final = last;
  if (kind === "s" || kind === "c") {
    trailer.children.push(field("place", "Fragment", placeOf(kind, last), end, TRAILER));
  }
  const text = trailerText(le32(f, end), want);
  const sum: FrameNode = field("fcs", last ? "FCS" : "mCRC", text, end, TRAILER);
  if (want !== undefined) {
    const before = kind === "c" ? (options.prior ?? undefined) : undefined;
    const compute = (frame: Uint8Array) => (crc32(frame, n, end, before) ^ flip) >>> 0;
    sum.fix = { at: end, size: 4, le: true, compute };
  }
  trailer.children.push(sum);
}

/** Whether a frame is long enough to be taken apart as a raw one. */
export function isRaw(frame: Uint8Array, raw: Raw): boolean {
  const n = preLen(raw);
  return n > 0 && frame.length >= n + TRAILER + 1;
}

/** Takes a raw frame apart: preamble, what the mPacket carries, trailer. */
export function rawFrame(ctx: DissectionContext, raw: Raw, options: TrailerOptions): void {
  const { f } = ctx;
  const n = preLen(raw);
  const end = f.length - TRAILER;
  const packet = mpacketOf(f, raw);
  if (!packet) {
    return;
  }
  pushPreamble(ctx, n, packet);
  if (packet.kind === "c") {
    push(ctx, data(f, n, end, `Fragment of preempted frame ${packet.idx}`));
  } else if (packet.kind === "v" || packet.kind === "r") {
    push(ctx, data(f, n, end, "mData"));
  } else {
    ethernet(ctx, n, end);
  }
  pushTrailer(ctx, n, packet.kind, options);
}

/** Whether a raw frame's trailer is an FCS; undefined when it is not taken apart as raw. */
export function trailerFinal(
  frame: Uint8Array,
  { raw, prior }: { readonly raw?: Raw; readonly prior?: Uint8Array | null } = {},
): boolean | undefined {
  const packet = isRaw(frame, raw) ? mpacketOf(frame, raw) : null;
  return packet ? trailerOf(frame, preLen(raw), packet.kind, { prior }).last : undefined;
}
