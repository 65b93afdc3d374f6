/** What a frame costs the generator: room in its memory, and time on the line. Both go by words. */

const WORD = 8;
/** The unit fills up a shorter frame. */
const SHORTEST = 60;
/** Preamble, delimiter and checksum. */
const AROUND_FRAME = 12;

/** The frame memory, which holds a whole list. */
export const BRAM_BYTES = 16384;

export const memoryBytes = (length: number): number =>
  Math.ceil(Math.max(length, SHORTEST) / WORD) * WORD;

/** The last word counts whole, however few bytes of the frame it carries. */
export const costBytes = (length: number): number =>
  (Math.floor((Math.max(length, SHORTEST) + AROUND_FRAME) / WORD) + 1) * WORD;
