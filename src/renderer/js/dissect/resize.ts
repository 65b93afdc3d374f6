import { crc32 } from "../../../core/shared/frame/crc32.ts";
import { be16, join } from "./bytes.ts";
import { fixChecksums } from "./fix.ts";
import { dissect } from "./frame.ts";
import { growLengths, lenWrite } from "./lengths.ts";
import { baseKey } from "./names.ts";
import type { FrameNode } from "./nodes.ts";
import { preLen, type Raw, TRAILER, trailerFinal } from "./raw.ts";

/** The longest frame, without preamble and FCS, that an edit may leave. */
export const MAX_FRAME = 10236;
/** The shortest that a resize may. */
export const MIN_FRAME = 10;

/** Below this a frame can only be sent raw. */
const SHORTEST_SENT = 60;
const RUNT_PREAMBLE = [0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0xd5];

/**
 * Where a header keeps the length of what it carries, the bytes before that count starts, and the
 * length's bits in its word.
 */
const COUNTED = new Map([
  ["ip", { field: 2, header: 0, mask: 0xffff }],
  ["ipv6", { field: 4, header: 40, mask: 0xffff }],
  ["udp", { field: 4, header: 0, mask: 0xffff }],
  ["hsr", { field: 0, header: 0, mask: 0x0fff }],
]);

interface Counted {
  /** Offset of the length field, and where the bytes that it counts start. */
  readonly at: number;
  readonly from: number;
  readonly mask: number;
}

function countedOf(layers: readonly FrameNode[]): Counted[] {
  return layers.flatMap(({ key, start }) => {
    const place = COUNTED.get(baseKey(key));
    return place ? [{ at: start + place.field, from: start + place.header, mask: place.mask }] : [];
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
  const missing = SHORTEST_SENT - frame.length;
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

function runt(frame: Uint8Array): ResizeResult {
  const data = join(RUNT_PREAMBLE, frame, new Uint8Array(TRAILER));
  lenWrite(data, data.length - TRAILER, "le32", crc32(frame, 0, frame.length));
  return { data, preamble: 8 };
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
  }: { readonly raw?: Raw; readonly fix?: boolean; readonly prior?: Uint8Array | null } = {},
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
  for (const { at, from, mask } of countedOf(layers)) {
    if (at + 2 <= end) {
      const word = be16(bytes, at);
      const room = Math.max(0, Math.min(mask, end - from));
      const length = end > oldEnd ? room : Math.min(word & mask, room);
      lenWrite(out, at, "be16", (word & ~mask) | length);
    }
  }
  if (last) {
    growLengths([last], out, Math.min(oldEnd, end), end - oldEnd, {
      del: Math.max(0, oldEnd - end),
    });
  }
  const final = trailerFinal(bytes, { raw, prior });
  const data = fix ? fixChecksums(out, { raw, prior, final }) : out;
  return n > 0 || size >= SHORTEST_SENT ? { data } : runt(data);
}

export type HeaderKind = "vlan" | "qinq" | "ip4ra" | "ip6hbh" | "tcpmss";

export type AddHeaderResult = { readonly data: Uint8Array } | { readonly error: "none" | "full" };

/** A header's length in words of 4 bytes: the byte that holds it, and the value of one word. */
interface Words {
  readonly at: number;
  readonly one: number;
}

interface Insertion {
  readonly at: number;
  readonly bytes: readonly number[];
  readonly words?: Words;
  readonly nextHeader?: number;
}

const MOST_WORDS = 15;
/** IPv4 and TCP headers have their options behind as many bytes, and write them alike. */
const SHORTEST_HEADER = 20;

/** Where the options of [from, to) end: nobody reads what stands behind an end-of-list option. */
function endOfOptions(f: Uint8Array, from: number, to: number): number {
  let at = from;
  while (at < to && f[at] !== 0) {
    at += f[at] === 1 ? 1 : Math.max(2, f[at + 1] ?? 0);
  }
  return Math.min(at, to);
}

function option(f: Uint8Array, start: number, words: Words, bytes: readonly number[]) {
  const count = Math.floor((f[words.at] as number) / words.one) & MOST_WORDS;
  if (count >= MOST_WORDS) {
    return "full";
  }
  return { at: endOfOptions(f, start + SHORTEST_HEADER, start + count * 4), bytes, words };
}

function insertionOf(
  f: Uint8Array,
  kind: HeaderKind,
  node: FrameNode,
): Insertion | "full" | "none" {
  const { start } = node;
  switch (`${kind} ${baseKey(node.key)}`) {
    case "vlan eth":
      return { at: start + 12, bytes: [0x81, 0x00, 0x00, 100] };
    case "qinq eth":
      return { at: start + 12, bytes: [0x88, 0xa8, 0x00, 200] };
    case "ip4ra ip":
      return option(f, start, { at: start, one: 1 }, [0x94, 0x04, 0x00, 0x00]);
    case "ip6hbh ipv6": {
      const next = f[start + 6] as number;
      return { at: start + 40, bytes: [next, 0, 1, 4, 0, 0, 0, 0], nextHeader: start + 6 };
    }
    case "tcpmss tcp":
      return option(f, start, { at: start + 12, one: 16 }, [0x02, 0x04, 0x05, 0xb4]);
    default:
      return "none";
  }
}

/**
 * Inserts a tag, an option or an extension header in the layer of that key, and makes the lengths
 * around it follow. The checksums are the caller's, as after any edit.
 */
export function addHeader(
  bytes: Uint8Array,
  kind: HeaderKind,
  key: string,
  { raw = false }: { readonly raw?: Raw } = {},
): AddHeaderResult {
  const layers = dissect(bytes, { raw });
  const node = layers.find((each) => each.key === key);
  const insertion = node ? insertionOf(bytes, kind, node) : "none";
  if (typeof insertion === "string") {
    return { error: insertion };
  }
  const { at, bytes: added, words, nextHeader } = insertion;
  const data = join(bytes.subarray(0, at), added, bytes.subarray(at));
  if (words) {
    data[words.at] = (bytes[words.at] as number) + words.one;
  }
  if (nextHeader !== undefined) {
    data[nextHeader] = 0;
  }
  // The new bytes belong with the header that they stand behind.
  const grown = growLengths(layers, data, at, added.length, { inside: at - 1 });
  return "error" in grown ? { error: "full" } : { data };
}
