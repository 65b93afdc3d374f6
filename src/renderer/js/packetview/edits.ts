/**
 * What can be done to the frames shown. Each edit goes to every frame that it fits, or to none: then
 * the answer is a text that says why, ready to be shown.
 */

import { join } from "../dissect/bytes.ts";
import { type Refusal, sizeRefusal } from "../dissect.ts";
import { afterEdit, type LayerEdit, type Retyped, retype, typedAs } from "../frameedit.ts";
import { t } from "../i18n.ts";
import { dissected, type ShownFrame } from "./frames.ts";
import type { Member, MergedNode } from "./merge.ts";

/** The frame as the edit leaves it, its checksums as they were. */
export interface FrameChange extends Partial<Omit<Retyped, "data">> {
  /** Place among the frames shown. */
  readonly place: number;
  readonly data: Uint8Array;
  /** Bytes before the MAC header, where their number may have changed. */
  readonly raw?: number;
}

/** Paths of what the user wants to see of an edit: a field to type, and a layer to unfold. */
export interface Next {
  readonly focus?: string | null;
  readonly open?: string | null;
}

export interface Edit extends Next {
  readonly changes: readonly FrameChange[];
}

/** The sentences for the codes of the operations on headers. */
const HEADER_ERR: ReadonlyMap<string, string> = new Map([
  ["full", "That header is full: 60 bytes at most"],
  ["mpls", "An MPLS label goes in front of IPv4 or IPv6"],
  ["only", "The only Ethernet header cannot be removed"],
  ["notunnel", "This frame is carried in no tunnel"],
]);
const NO_LAYER = "No frame shown has that layer";
const NOT_HERE = "This field cannot be edited here: edit its bytes on the right";

const textOf = (refusal: Refusal) =>
  t(HEADER_ERR.get(refusal.error) ?? refusal.error, { ...refusal });

/** The first of the frames' nodes that can be typed: what a user types, and sees typed, is its text. */
export const typedNode = ({ members }: MergedNode): Member | undefined =>
  members.find(({ node }) => node.ed);

export function typeField(
  frames: readonly ShownFrame[],
  merged: MergedNode,
  text: string,
): Edit | string {
  const changes: FrameChange[] = [];
  const editable = merged.members.filter(({ node }) => node.ed);
  for (const { node, place } of editable) {
    const frame = frames[place];
    if (!frame) continue;
    const field = typedAs(node, typedNode(merged)?.node ?? node);
    const typed = retype(frame.bytes, dissected(frame), field, text, frame);
    if ("error" in typed) {
      const why = textOf(typed);
      return editable.length > 1 ? t("Frame {k}: {why}", { k: place + 1, why }) : why;
    }
    changes.push({ place, ...typed });
  }
  return changes.length > 0 ? { changes } : t(NOT_HERE);
}

/** Other bytes in place of `del` old ones, in every frame that has all of those. */
function exchange(
  frames: readonly ShownFrame[],
  at: number,
  del: number,
  bytes: readonly number[],
): Edit | string {
  const changes: FrameChange[] = [];
  for (const [place, frame] of frames.entries()) {
    const { bytes: old } = frame;
    if (old.length < at + del) continue;
    const delta = bytes.length - del;
    // however short the preamble gets, the frame stays a raw one
    const raw = at < frame.raw ? Math.max(1, at, frame.raw + delta) : frame.raw;
    const data = join(old.subarray(0, at), bytes, old.subarray(at + del));
    const refusal = sizeRefusal(old.length, data.length, raw);
    if (refusal) return textOf(refusal);
    const extent = { end: at + del, delta, typed: bytes.map((_, i) => at + i) };
    changes.push({
      place,
      raw,
      ...afterEdit(dissected(frame), data, extent, { ...frame, raw }),
    });
  }
  return { changes };
}

/** Lengths stay as they are: whoever edits bytes means those bytes. */
export const setBytes = (frames: readonly ShownFrame[], at: number, values: readonly number[]) =>
  exchange(frames, at, values.length, values);

export const insertByte = (frames: readonly ShownFrame[], at: number) =>
  exchange(frames, at, 0, [0]);

export const deleteBytes = (frames: readonly ShownFrame[], from: number, to: number) =>
  exchange(frames, from, to + 1 - from, []);

/** An operation on the layers of a frame, done to all frames that have what it works on. */
export function editLayers(
  frames: readonly ShownFrame[],
  operate: (frame: ShownFrame, place: number) => LayerEdit,
): Edit | string {
  const changes: FrameChange[] = [];
  let next: Next = {};
  for (const [place, frame] of frames.entries()) {
    const edit = operate(frame, place);
    if ("error" in edit) {
      if (edit.error === "none") continue;
      return textOf(edit);
    }
    const refusal = sizeRefusal(frame.bytes.length, edit.data.length, frame.raw);
    if (refusal) return textOf(refusal);
    changes.push({ place, data: edit.data });
    const { focus, open } = edit;
    next = { focus: frames.length === 1 ? focus : null, open };
  }
  return changes.length > 0 ? { changes, ...next } : t(NO_LAYER);
}
