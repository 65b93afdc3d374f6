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
  let from = at;
  while (from > optionsAt(tcp) && frame[from - 1] === NO_OPERATION) from--;
  const end = tcp.start + headerLength(frame, tcp);
  const kept = frame.subarray(at + len, end);
  const ahead = from - tcp.start;
  // the header ends on a whole word, filled with zeros, which end the list
  const length = Math.ceil((ahead + kept.length) / 4) * 4;
  const ins = new Uint8Array(length - ahead);
  ins.set(kept);
  const point = (out: Uint8Array) => setHeaderLength(out, tcp, length);
  return splice(frame, layers, raw, { at: from, del: end - from, ins, point });
}
