import { dissect, fixChecksums, growLengths } from "../../dissect.ts";
import type { FrameNode } from "../nodes.ts";
import { join } from "./frames.ts";
import { nodeAt } from "./look.ts";

/** The frame after a text was typed at a field's end, every length and checksum following. */
export function append(frame: Uint8Array, path: string, text: string): FrameNode[] {
  const layers = dissect(frame);
  const field = nodeAt(layers, path) as FrameNode;
  const end = field.start + field.len;
  const longer = join(frame.subarray(0, end), text, frame.subarray(end));
  const grown = growLengths(layers, longer, end, text.length, { inside: end - 1 });
  if ("error" in grown) {
    throw new Error(grown.error.replace("{name}", grown.name));
  }
  return dissect(fixChecksums(longer));
}
