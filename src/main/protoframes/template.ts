/** Ready frames that a user adds one at a time and then edits. */

import { crc32 } from "../../core/shared/frame/crc32.ts";
import { cat, fill, hex, le32, u8 } from "./bytes.ts";

export interface TemplateFrame {
  readonly data: Buffer;
  /** Preamble and delimiter bytes in front of a raw frame, 0 for a frame the unit frames itself. */
  readonly preamble: number;
}

export interface Template {
  /** Unique among all templates. */
  readonly id: string;
  readonly name: string;
  /** The menus it lies in, outermost first and joined by " › ". */
  readonly group?: string;
  /** One frame, or several that only make sense together. The same bytes every time. */
  readonly build: () => Buffer | readonly TemplateFrame[];
}

/**
 * Templates by the menus that hold them ("Application › Web"), which they then need not name. Each
 * file in the folder of groups exports one such table, with all menus of its top-level group.
 */
export type TemplateGroups = Readonly<Record<string, readonly Template[]>>;

export const udpBody = (length: number): Buffer => fill(length, 0x5a5a);

export const PRE7 = hex("55 55 55 55 55 55 55");

export const fcsOf = (frame: Uint8Array): number => crc32(frame, 0, frame.length);

/** A frame that goes out bit for bit, with a preamble and a checksum of its own. */
export const rawFrame = (
  frame: Uint8Array,
  { preamble = PRE7, delimiter = 0xd5, fcs = fcsOf(frame) } = {},
): TemplateFrame => ({
  data: cat(preamble, u8(delimiter), frame, le32(fcs)),
  preamble: preamble.length + 1,
});
