/** Frames carried in tunnels. The outer headers that need addresses come from the caller. */

import { TRAILER } from "../dissect/raw.ts";
import { preLen } from "../dissect.ts";
import { insertHeader, reframe } from "../headers.ts";
import { t } from "../i18n.ts";
import { type Edit, editLayers } from "./edits.ts";
import { dissected, type ShownFrame } from "./frames.ts";

/** Answers the frame in a tunnel of that kind; null for one that cannot be carried so. */
export type Wrap = (kind: string, frame: Uint8Array) => Promise<Uint8Array | null>;

const MPLS = "mpls";

/** In the order of the menu. */
export const WRAPS: readonly (readonly [kind: string, name: string])[] = [
  ["vxlan", "VXLAN"],
  ["geneve", "Geneve"],
  ["gre", "GRE (Ethernet, 0x6558)"],
  ["erspan2", "ERSPAN type II"],
  ["erspan3", "ERSPAN type III"],
  ["ipip", "IP in IP (IPv6 in IPv4 for an IPv6 packet)"],
  ["greip", "GRE (IP)"],
  [MPLS, "MPLS label"],
];

/** They carry a packet, and not the whole frame. */
const NEED_IP = new Set(["ipip", "greip"]);

function labelled(frame: ShownFrame) {
  const ip = dissected(frame).find(({ key }) => key === "ip" || key === "ipv6");
  const { bytes, raw } = frame;
  return ip ? insertHeader(bytes, MPLS, { raw, key: ip.key, where: "before" }) : { error: "none" };
}

/** Asks for one frame after the other, and edits none unless all can be carried. */
export async function wrapAll(
  frames: readonly ShownFrame[],
  kind: string,
  wrap: Wrap,
): Promise<Edit | string> {
  if (kind === MPLS) return editLayers(frames, labelled);
  const carried: Uint8Array[] = [];
  for (const { bytes, raw } of frames) {
    const from = preLen(raw);
    const answer = await wrap(kind, bytes.subarray(from, bytes.length - (from > 0 ? TRAILER : 0)));
    if (!answer) {
      return NEED_IP.has(kind)
        ? t("IP in IP carries an IP packet: this frame has none")
        : t("The frames could not be built.");
    }
    carried.push(answer);
  }
  return editLayers(frames, ({ bytes, raw }, place) => ({
    data: reframe(bytes, raw, carried[place] as Uint8Array),
  }));
}
