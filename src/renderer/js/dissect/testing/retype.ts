import { dissect, fixChecksums, growLengths } from "../../dissect.ts";
import * as frameedit from "../../frameedit.ts";
import type { FrameNode } from "../nodes.ts";
import { type Bytes, join } from "./frames.ts";
import { nodeAt } from "./look.ts";

/** The frame after a field was typed anew, every length and checksum following. */
export function retype(frame: Uint8Array, path: string, value: Bytes): Uint8Array {
  const layers = dissect(frame);
  const { start, len } = nodeAt(layers, path) as FrameNode;
  const typed = join(frame.subarray(0, start), value, frame.subarray(start + len));
  const fills = len === 0;
  const inside = fills ? start - 1 : start;
  const grown = growLengths(layers, typed, start, typed.length - frame.length, { inside, fills });
  if ("error" in grown) {
    throw new Error(grown.error.replace("{name}", grown.name));
  }
  return fixChecksums(typed);
}

/** The frame's layers after a text was typed at a field's end. */
export function append(frame: Uint8Array, path: string, text: string): FrameNode[] {
  const { start, len } = nodeAt(dissect(frame), path) as FrameNode;
  return dissect(retype(frame, path, join(frame.subarray(start, start + len), text)));
}

/** The frame's layers after a field was typed as a user does it, or why it was refused. */
export function typed(frame: Uint8Array, path: string, text: string): FrameNode[] | string {
  const layers = dissect(frame);
  const result = frameedit.retype(frame, layers, nodeAt(layers, path) as FrameNode, text);
  return "error" in result ? result.error : dissect(result.data);
}
