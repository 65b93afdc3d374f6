/** Frames as the view shows them, for its tests. */

import { formOf } from "../dissect.ts";
import { dissected, type ShownFrame } from "./frames.ts";
import { type MergedNode, mergeLayers } from "./merge.ts";

export const shown = (frames: readonly Uint8Array[], raw = 0): ShownFrame[] =>
  frames.map((bytes, i) => ({ i, bytes, ...formOf([{ data: bytes, preamble: raw }], 0) }));

/** The node at a path, such as "ip/src". */
export function nodeOf(frames: readonly ShownFrame[], path: string): MergedNode {
  let nodes = mergeLayers(frames.map(dissected));
  let found: MergedNode | undefined;
  for (const key of path.split("/")) {
    found = nodes.find((each) => each.key === key);
    nodes = found?.children ?? [];
  }
  if (!found) throw new Error(`no frame has ${path}`);
  return found;
}
