import { crc32 } from "../../../core/shared/frame/crc32.ts";
import { MIN_FRAME_BYTES } from "../../../core/shared/generatorframe.ts";
import { be16, join } from "./bytes.ts";
import { fixChecksums } from "./fix.ts";
import { type DissectOptions, dissect } from "./frame.ts";
import { growLengths, lenWrite } from "./lengths.ts";
import { baseKey } from "./names.ts";
import type { FrameNode, LengthSite, Refusal } from "./nodes.ts";
import { preLen, type Raw, TRAILER, trailerFinal } from "./raw.ts";

/** The longest frame, without preamble and FCS, that an edit may leave. */
export const MAX_FRAME = 10236;
/** The shortest that a resize may. */
export const MIN_FRAME = 10;

/** Sends a frame that is too short for the unit to frame it. */
const RUNT_PREAMBLE = [0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0xd5];

/** Why an edit may not change a frame's size like that. */
export function sizeRefusal(from: number, to: number, raw: Raw): Refusal | null {
  const around = preLen(raw) > 0 ? preLen(raw) + TRAILER : 0;
  const least = around > 0 ? around + MIN_FRAME : MIN_FRAME_BYTES;
  if (to < from && to < least) {
    return { error: "A frame cannot be shorter than {n} bytes", n: least };
  }
  return to > from && to > MAX_FRAME + around
    ? { error: "A frame cannot be longer than {n} bytes", n: MAX_FRAME }
    : null;
}

/** The headers that count what they carry up to the end of the frame. */
const COUNTING = new Set(["ip", "ipv6", "udp", "hsr"]);

/**
 * The lengths that a frame's size changes: those of these headers, and of all that carries them. A
 * length that reaches past what is around it is left alone: it counts a whole datagram of which this
 * is a fragment, or one that an error quotes.
 */
function sitesOf(layers: readonly FrameNode[]): LengthSite[] {
  const place = layers.findLastIndex(({ key }) => COUNTING.has(baseKey(key)));
  const start = layers[place]?.start ?? 0;
  const all = layers
    .slice(0, place + 1)
    .flatMap(({ children }) => children.flatMap(({ lenOf }) => lenOf ?? []));
  let around = Number.POSITIVE_INFINITY;
  return all.filter(({ from, to }) => {
    const counts = (from === start || (from < start && start < to)) && to <= around;
    around = counts ? to : around;
    return counts;
  });
}

/** What stands at the very end of a frame, wherever that is. */
const LAST = new Set(["afdx_sn", "prp"]);

const lastOf = (layers: readonly FrameNode[]): FrameNode | undefined =>
  layers.find(({ key }) => LAST.has(baseKey(key)));

/**
 * A frame without preamble that is too short to be sent, filled with zeros ahead of what must stay
 * last.
 */
export function fillFrame(frame: Uint8Array, raw: Raw = 0): Uint8Array {
  const missing = MIN_FRAME_BYTES - frame.length;
  if (preLen(raw) > 0 || missing <= 0) {
    return frame;
  }
  const last = lastOf(dissect(frame));
  const at = last?.start ?? frame.length;
  const filled = join(frame.subarray(0, at), new Uint8Array(missing), frame.subarray(at));
  growLengths(last ? [last] : [], filled, at, missing);
  return filled;
}

export type ResizeResult =
  | { readonly data: Uint8Array; readonly preamble?: 8 }
  | { readonly error: "short" | "long"; readonly n: number };

/** A frame as a raw one has it, behind that preamble and with its FCS. */
export function withFcs(preamble: ArrayLike<number>, frame: Uint8Array): Uint8Array {
  const data = join(preamble, frame, new Uint8Array(TRAILER));
  lenWrite(data, data.length - TRAILER, "le32", crc32(frame, 0, frame.length));
  return data;
}

/**
 * Grows a frame with zeros or cuts its payload, ahead of what must stay last, and makes its IP and
 * UDP lengths follow. A frame too short to be sent comes back raw, with preamble and FCS.
 */
export function resizeFrame(
  bytes: Uint8Array,
  size: number,
  {
    raw = false,
    fix = true,
    prior = null,
    final = trailerFinal(bytes, { raw, prior }),
  }: DissectOptions & { readonly fix?: boolean } = {},
): ResizeResult {
  const n = preLen(raw);
  const around = n > 0 ? n + TRAILER : 0;
  if (size < MIN_FRAME + around) {
    return { error: "short", n: MIN_FRAME + around };
  }
  if (size > MAX_FRAME + around) {
    return { error: "long", n: MAX_FRAME + around };
  }
  const layers = dissect(bytes, { raw, prior });
  const last = lastOf(layers);
  const tail = (n > 0 ? TRAILER : 0) + (last?.len ?? 0);
  const oldEnd = bytes.length - tail;
  const end = size - tail;

  const out = new Uint8Array(size);
  out.set(bytes.subarray(0, Math.min(oldEnd, end)));
  out.set(bytes.subarray(oldEnd), end);
  for (const { at, to, mask, most = mask ?? 0xffff } of sitesOf(layers)) {
    if (at + 2 <= end) {
      // What a tunnel carries has its last bytes inside the lengths of the tunnel.
      const holdsLast = last && to > last.start && to <= oldEnd + last.len;
      const stop = holdsLast ? end + last.len : end;
      const word = be16(bytes, at);
      const others = word & ~(mask ?? 0xffff);
      const length = word - others + (end > oldEnd ? stop : Math.min(to, stop)) - to;
      lenWrite(out, at, "be16", others | Math.max(0, Math.min(most, length)));
    }
  }
  if (last) {
    growLengths([last], out, Math.min(oldEnd, end), end - oldEnd, {
      del: Math.max(0, oldEnd - end),
    });
  }
  const data = fix ? fixChecksums(out, { raw, prior, final }) : out;
  return n > 0 || size >= MIN_FRAME_BYTES
    ? { data }
    : { data: withFcs(RUNT_PREAMBLE, data), preamble: 8 };
}
