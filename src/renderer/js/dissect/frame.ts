/*
 * Turns the bytes of a frame into its list of layers. Loading the module also fills the shared
 * `sets`, `ABBR` and `LEADS_TO`; dissectors such as GRE's reach Ethernet through `sets.core` when
 * they run, so this must have happened before a frame is taken apart. `takeApart` starts at the
 * preamble or at the Ethernet header and collects the layers in one context, and `dissect`
 * annotates them afterwards.
 */
import { MORE_ABBR, moreProtocols } from "../dissect_more.ts";
import { PROTO_ABBR, protocols } from "../dissect_proto.ts";
import { annotate } from "./annotate.ts";
import { ipv4 } from "./ipv4.ts";
import { ipv6 } from "./ipv6.ts";
import { afterType, ethernet, payloadOfEtype } from "./link.ts";
import { ABBR, LEADS_TO } from "./names.ts";
import { contextOf, type FrameNode } from "./nodes.ts";
import { leadsOf } from "./protocols/families.ts";
import { ptp } from "./ptp.ts";
import { isRaw, type Raw, rawFrame, type TrailerOptions } from "./raw.ts";
import { joinFamilies, sets } from "./sets.ts";
import { transport } from "./transport.ts";

sets.core = { ethernet, afterType, payloadOfEtype, ipv4, ipv6, ptp, transport };
const [first, second] = [protocols(), moreProtocols()];
// The joined families are spread last, so they replace the entries of the same name that either
// half brought along.
sets.protocols = { ...first, ...second, ...joinFamilies([first, second]) };
for (const [key, name] of Object.entries({ ...PROTO_ABBR, ...MORE_ABBR })) {
  ABBR.set(key, name);
}
LEADS_TO.etype = leadsOf("etype");
LEADS_TO.ipproto = leadsOf("ipproto");

export interface DissectOptions extends TrailerOptions {
  readonly raw?: Raw;
}

/** A frame's layers as far as its sums and lengths need them: nothing in them can be typed. */
export function takeApart(f: Uint8Array, options: DissectOptions = {}): FrameNode[] {
  const ctx = contextOf(f);
  if (isRaw(ctx.f, options.raw)) {
    rawFrame(ctx, options.raw, options);
  } else {
    ethernet(ctx, 0, ctx.f.length);
  }
  return ctx.layers;
}

/** Takes a frame apart: its layers, outermost first. The bytes are never changed. */
export function dissect(
  bytes: Uint8Array | readonly number[],
  options?: DissectOptions,
): FrameNode[] {
  const frame = bytes instanceof Uint8Array ? bytes : Uint8Array.from(bytes);
  const layers = takeApart(frame, options);
  annotate(layers, frame);
  return layers;
}
