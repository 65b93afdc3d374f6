import { put16 } from "../../../core/shared/frame/bytes.ts";
import { baseKey } from "../dissect/names.ts";
import { TRAILER } from "../dissect/raw.ts";
import { dissect, type FrameNode, fillFrame, preLen, type Raw, withFcs } from "../dissect.ts";
import { type LayerEdit, splice } from "../frameedit/splice.ts";
import { endOf, ipTypeAt, isIp, typeAt } from "./layers.ts";

/** Another frame in place of one, sent as that was: a raw one with its preamble, and an FCS. */
export const reframe = (old: Uint8Array, raw: Raw, frame: Uint8Array): Uint8Array =>
  preLen(raw) > 0 ? withFcs(old.subarray(0, preLen(raw)), frame) : fillFrame(frame);

const isEthernet = ({ key }: FrameNode) => baseKey(key) === "eth";

/** Where the outermost tunnel's load starts: a frame in a frame, or a packet in a packet. */
const carriedIn = (layers: readonly FrameNode[]): number =>
  layers.findIndex((layer, place) => {
    const same = isEthernet(layer) ? isEthernet : isIp(layer) ? isIp : null;
    return same !== null && layers.slice(0, place).some(same);
  });

/** The frame that the outermost tunnel carries; an IP packet comes with the frame's own addresses. */
export function stripTunnel(
  frame: Uint8Array,
  { raw = 0 }: { readonly raw?: Raw } = {},
): LayerEdit {
  const layers = dissect(frame, { raw });
  const place = carriedIn(layers);
  const carried = layers[place];
  if (!carried) return { error: "notunnel" };
  const { start } = carried;
  const trailer = preLen(raw) > 0 ? TRAILER : 0;
  if (isEthernet(carried)) {
    const end = endOf(layers.slice(0, place), start, frame.length - trailer);
    return { data: reframe(frame, raw, frame.subarray(start, end)) };
  }
  const outer = layers.findIndex(isIp);
  const at = layers[outer]?.start ?? start;
  const named = typeAt(layers[outer - 1]);
  const type = ipTypeAt(frame, start);
  if (type === undefined || (named === undefined && type !== ipTypeAt(frame, at))) {
    return { error: "none" };
  }
  const point = (out: Uint8Array) => named && put16(out, named, type);
  const edit = splice(frame, layers, raw, { at, del: start - at, point });
  if ("error" in edit) return edit;
  const bare = edit.data.subarray(preLen(raw), edit.data.length - trailer);
  return { data: reframe(frame, raw, bare) };
}
