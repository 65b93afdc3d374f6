/** The frames that are shown, and their bytes side by side. */

import type { FrameNode, RowForm } from "../dissect.ts";
import { layersOf } from "../fieldcols.ts";
import { t } from "../i18n.ts";

export interface ViewedFrame extends RowForm {
  readonly bytes: Uint8Array;
}

export interface ShownFrame extends ViewedFrame {
  /** Its place among the frames given. */
  readonly i: number;
}

export const dissected = (frame: ViewedFrame): readonly FrameNode[] =>
  layersOf(frame.bytes, frame.raw, frame);

/** What all frames have at each place, as far as the shortest one goes. */
export interface ByteImage {
  /** The first frame's. */
  readonly bytes: Uint8Array;
  /** 1 where another frame has another byte. */
  readonly differs: Uint8Array;
}

export function imageOf(frames: readonly ViewedFrame[]): ByteImage {
  const length = Math.min(...frames.map(({ bytes }) => bytes.length));
  const bytes = frames[0]?.bytes.subarray(0, length) ?? new Uint8Array();
  const differs = new Uint8Array(bytes.length);
  for (const { bytes: others } of frames) {
    for (let at = 0; at < length; at++) if (others[at] !== bytes[at]) differs[at] = 1;
  }
  return { bytes, differs };
}

/** What the line above the view says of the frames, of which there may be more than it shows. */
export function noteOf(
  frames: readonly ViewedFrame[],
  { differs }: ByteImage,
  given: number,
): string {
  const k = frames.length;
  const lengths = frames.map(({ bytes }) => bytes.length);
  const [a, b] = [Math.min(...lengths), Math.max(...lengths)];
  if (k === 1) return t("1 frame, {n} bytes", { n: a });
  const size =
    a === b
      ? t("{k} frames, {n} bytes", { k, n: a })
      : t("{k} frames, lengths {a}-{b} bytes: the first {a} shown", { k, a, b });
  const d = differs.reduce((sum, each) => sum + each, 0);
  const more = given > k && t("the first {n} of {m} selected frames", { n: k, m: given });
  return [size, t("{d} bytes differ", { d }), more].filter(Boolean).join(" · ");
}
