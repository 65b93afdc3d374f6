import { put16 } from "../../../core/shared/frame/bytes.ts";
import { be16 } from "../dissect/bytes.ts";
import { baseKey } from "../dissect/names.ts";
import { dissect, type FrameNode, type Raw } from "../dissect.ts";
import { type LayerEdit, type Splice, splice } from "../frameedit/splice.ts";
import { EXT6, type HeaderKind, IP4OPT, MPLS, TAG, TCPOPT } from "./bytes.ts";
import {
  headerLength,
  ipTypeAt,
  isIp,
  isLink,
  LONGEST,
  layerAt,
  optionsAt,
  setHeaderLength,
  typeAt,
} from "./layers.ts";

/** A layer in its frame, and the side of it that the header goes to. */
interface Place {
  readonly frame: Uint8Array;
  readonly layer: FrameNode;
  readonly previous: FrameNode | undefined;
  readonly before: boolean;
}

/** What goes in where; `newLayer` is where a layer starts that the user will want to set. */
type Plan = (Splice & { readonly newLayer?: number }) | "none" | "full" | "mpls";

const beforeType = (at: number, ins: readonly number[]): Plan => ({ at, ins, newLayer: at + 2 });

/** A tag goes in front of a type, which becomes the tag's own. */
function tag(ins: readonly number[], { layer, previous, before }: Place): Plan {
  const { key, start, len } = layer;
  if (baseKey(key) === "eth") return beforeType(start + 12, ins);
  if (isLink(layer)) return beforeType(before ? start - 2 : start + len - 2, ins);
  return isIp(layer) && before && isLink(previous) ? beforeType(start - 2, ins) : "none";
}

const MPLS_TYPE = 0x8847;

/** One more label, or the first in front of an IP packet. */
function label({ frame, layer, previous, before }: Place): Plan {
  const end = layer.start + layer.len;
  if (baseKey(layer.key) === "mpls") {
    const notBottom = (out: Uint8Array) => {
      out[end - 2] = (out[end - 2] ?? 0) & 0xfe;
    };
    return before
      ? { at: layer.start, ins: MPLS(false) }
      : { at: end, ins: MPLS(true), point: notBottom };
  }
  if (!isIp(layer) && !isLink(layer)) return "none";
  const at = isIp(layer) ? layer.start : end;
  const type = typeAt(isIp(layer) ? previous : layer);
  return type !== undefined && be16(frame, type) === ipTypeAt(frame, at)
    ? { at, ins: MPLS(true), newLayer: at, point: (out) => put16(out, type, MPLS_TYPE) }
    : "mpls";
}

/** An extension header names what the header before it named, and is named there itself. */
function extension(kind: keyof typeof EXT6, { frame, layer }: Place): Plan {
  const { key, start, len } = layer;
  const isIpv6 = baseKey(key) === "ipv6";
  if (!isIpv6 && baseKey(key) !== "ext") return "none";
  const next = isIpv6 ? start + 6 : start;
  const { type, bytes } = EXT6[kind];
  const at = start + len;
  const point = (out: Uint8Array) => {
    out[next] = type;
  };
  return { at, ins: bytes(frame[next] ?? 0), inside: at - 1, point };
}

/** Where a header's options end: nobody reads what stands behind an end-of-list option. */
function endOfOptions(frame: Uint8Array, from: number, to: number): number {
  let at = from;
  while (at < to && frame[at] !== 0) at += frame[at] === 1 ? 1 : Math.max(2, frame[at + 1] ?? 0);
  return Math.min(at, to);
}

function option(ins: readonly number[], { frame, layer }: Place): Plan {
  const length = headerLength(frame, layer);
  const longer = length + ins.length;
  if (longer > LONGEST) return "full";
  const at = endOfOptions(frame, optionsAt(layer), layer.start + length);
  return { at, ins, inside: at - 1, point: (out) => setHeaderLength(out, layer, longer) };
}

const has = <Kind extends HeaderKind>(
  table: Readonly<Record<Kind, unknown>>,
  kind: HeaderKind,
): kind is Kind => kind in table;

function planOf(kind: HeaderKind, place: Place): Plan {
  if (kind === "mpls") return label(place);
  if (has(TAG, kind)) return tag(TAG[kind], place);
  if (has(EXT6, kind)) return extension(kind, place);
  const base = baseKey(place.layer.key);
  if (has(IP4OPT, kind)) return base === "ip" ? option(IP4OPT[kind], place) : "none";
  return base === "tcp" ? option(TCPOPT[kind], place) : "none";
}

const FIRST_FIELD = new Map([
  ["vlan", "vid"],
  ["rtag", "seq"],
  ["mpls", "label0"],
]);

/** The path of what a user sets first in the new header. */
function focusIn(data: Uint8Array, raw: Raw, at: number): string | null {
  const layer = layerAt(data, raw, at);
  const field = layer && FIRST_FIELD.get(baseKey(layer.key));
  return field ? `/${layer.key}/${field}` : null;
}

export interface InsertOptions {
  readonly raw?: Raw;
  /** The layer that the header goes before or after. */
  readonly key: string;
  readonly where?: "before" | "after";
}

/** The frame with one more header, which is a tag, a label, an option or an extension. */
export function insertHeader(
  frame: Uint8Array,
  kind: HeaderKind,
  { raw = 0, key, where = "after" }: InsertOptions,
): LayerEdit {
  const layers = dissect(frame, { raw });
  const place = layers.findIndex((each) => each.key === key);
  const layer = layers[place];
  if (!layer) return { error: "none" };
  const previous = layers[place - 1];
  const plan = planOf(kind, { frame, layer, previous, before: where === "before" });
  if (typeof plan === "string") return { error: plan };
  const edit = splice(frame, layers, raw, plan);
  if ("error" in edit || plan.newLayer === undefined) return edit;
  return { ...edit, focus: focusIn(edit.data, raw, plan.newLayer) };
}

/** The header put in behind the layer of that key. */
export const addHeader = (
  frame: Uint8Array,
  kind: HeaderKind,
  key: string,
  options: { readonly raw?: Raw } = {},
): LayerEdit => insertHeader(frame, kind, { ...options, key });
