import { put16 } from "../../../core/shared/frame/bytes.ts";
import { baseKey } from "../dissect/names.ts";
import { dissect, type FrameNode, type Raw } from "../dissect.ts";
import { type LayerEdit, type Splice, splice } from "../frameedit/splice.ts";
import { headerLength, ipTypeAt, optionsAt, setHeaderLength, typeAt } from "./layers.ts";

type Plan = Splice | "none" | "only";

/** The header's own bytes go; what named it names what it carried. */
function headerPlan(frame: Uint8Array, layers: readonly FrameNode[], place: number): Plan {
  const { key, start, len } = layers[place] as FrameNode;
  const previous = layers[place - 1];
  switch (baseKey(key)) {
    case "eth":
      return layers.slice(place + 1).some((layer) => baseKey(layer.key) === "eth")
        ? "none"
        : "only";
    case "vlan":
    case "rtag":
      // with the type that names the tag, which its own takes the place of
      return { at: start - 2, del: len };
    case "mpls": {
      const type = ipTypeAt(frame, start + len);
      const named = typeAt(previous);
      return type === undefined || named === undefined
        ? "none"
        : { at: start, del: len, point: (out) => put16(out, named, type) };
    }
    case "ext": {
      if (!previous) return "none";
      const next = previous.start + (baseKey(previous.key) === "ipv6" ? 6 : 0);
      const point = (out: Uint8Array) => {
        out[next] = frame[start] ?? 0;
      };
      return { at: start, del: len, point };
    }
    default:
      return "none";
  }
}

function optionsPlan(frame: Uint8Array, layer: FrameNode): Plan {
  const at = optionsAt(layer);
  const del = layer.start + headerLength(frame, layer) - at;
  return baseKey(layer.key) === "ip" && del > 0
    ? { at, del, point: (out) => setHeaderLength(out, layer, at - layer.start) }
    : "none";
}

/** The frame without one of its headers, or without the options of an IPv4 header. */
export function removeHeader(
  frame: Uint8Array,
  key: string,
  { raw = 0, what = "header" }: { readonly raw?: Raw; readonly what?: "header" | "options" } = {},
): LayerEdit {
  const layers = dissect(frame, { raw });
  const place = layers.findIndex((each) => each.key === key);
  const layer = layers[place];
  if (!layer) return { error: "none" };
  const plan = what === "options" ? optionsPlan(frame, layer) : headerPlan(frame, layers, place);
  return typeof plan === "string" ? { error: plan } : splice(frame, layers, raw, plan);
}

const NO_OPERATION = 1;

/** The frame without the TCP option of [at, at + len), and without what aligned it. */
export function removeTcpOption(
  frame: Uint8Array,
  at: number,
  len: number,
  { raw = 0 }: { readonly raw?: Raw } = {},
): LayerEdit {
  const layers = dissect(frame, { raw });
  const tcp = layers.find(
    (layer) => baseKey(layer.key) === "tcp" && layer.start < at && at < layer.start + layer.len,
  );
  if (!tcp) return { error: "none" };
  const options = tcp.children.find(({ key }) => key === "options")?.children ?? [];
  // by the dissection: another option may end in a byte of the same value
  const aligning = options.filter(({ name }) => name === "No-operation").map(({ start }) => start);
  let from = at;
  while (aligning.includes(from - 1)) from--;
  const end = tcp.start + headerLength(frame, tcp);
  const kept = frame.subarray(at + len, end);
  const ahead = from - tcp.start;
  const length = Math.ceil((ahead + kept.length) / 4) * 4;
  // The header ends on a whole word, filled with zeros, which end the list. An option that the
  // header's end cuts short would take them for its own.
  const last = options.findLast(({ start }) => start > at);
  const isCut = isCutShort(frame, last);
  const ins = new Uint8Array(length - ahead).fill(isCut ? NO_OPERATION : 0);
  ins.set(kept, isCut ? ins.length - kept.length : 0);
  const point = (out: Uint8Array) => setHeaderLength(out, tcp, length);
  return splice(frame, layers, raw, { at: from, del: end - from, ins, point });
}

/** Whether a TCP option says that it goes on behind the header's end. */
function isCutShort(frame: Uint8Array, option: FrameNode | undefined): boolean {
  if (option?.name !== "Option") return false;
  const { start, len } = option;
  return len < Math.max(2, frame[start + 1] ?? 0);
}
