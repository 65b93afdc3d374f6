/** One frame of a generator list, as all programs hold it, and what the generator has room for. */

import type { PortIndex } from "./ports.ts";

export interface GeneratorFrame {
  /**
   * From the destination address to the end of the payload. With a preamble, those bytes come
   * first and the frame's own checksum last, and the unit replays the row as it is.
   */
  readonly data: Uint8Array;
  /** Nanoseconds since the epoch exceed what a plain number holds exactly. */
  readonly tsNs: bigint;
  /** Preamble and delimiter bytes in front of a raw frame; 0 for one that the unit frames itself. */
  readonly preamble: number;
  /** The idle after the frame; 0 follows the list's own gap. */
  readonly gapWords: number;
  /** Above `gapWords`: each gap is drawn between the two. */
  readonly gapMaxWords: number;
  readonly badFcs: boolean;
  /** How a field changes from lap to lap: 0 not, 1 counting up, 2 down, 3 at random. */
  readonly srcMode: number;
  readonly dstMode: number;
  readonly sportMode: number;
  readonly dportMode: number;
  /** 0 port A, 1 port B. */
  readonly port: number;
}

/** What the Manager's page keeps of a list beside its frames, in the file's `manager` record. */
export interface PageRecord {
  /** Places of the frames that stay behind. */
  readonly disabled: readonly number[];
  /** Places of the frames whose gap counts from start delimiter to start delimiter. */
  readonly sfd: readonly number[];
  readonly route: number;
  readonly shaping: { readonly mode: string };
  readonly pps: string;
}

/** As a file has it, which anybody may have written. */
export type ToldPageRecord = { readonly [Name in keyof PageRecord]?: unknown };

/** The generator's route by which each frame leaves on its own port; 1 is port A, 2 port B. */
export const ROUTE_PER_FRAME = 4;
export const ROUTE_A = 1;
export const ROUTE_B = 2;

/** The port that a frame leaves by: its own one counts only where the route says so. */
export const routedPort = (route: unknown, port: number): PortIndex => {
  const leavesByB = route === ROUTE_PER_FRAME ? port === 1 : route === ROUTE_B;
  return leavesByB ? 1 : 0;
};

/** The descriptor has 14 bits for a length. */
export const MAX_FRAME_BYTES = 0x3fff;
/** Of a capture file, the first so many frames are read. */
export const MAX_READ_FRAMES = 20_000;
/** The table's last place ends it. */
export const MAX_FRAMES = 255;
/** The generator's frame memory. */
export const BRAM_BYTES = 16384;
/** The unit fills up what is shorter. */
export const MIN_FRAME_BYTES = 60;
/** As a number of frames to send: until the generator is stopped. */
export const ENDLESS = 0xffff_ffff;
/** The longest gap in words of 6.4 ns: about 440 s. */
export const MAX_GAP_WORDS = 2 ** 36 - 1;
/** What the unit's table has room for: a longer gap goes out this long, about 220 s. */
export const MAX_SENT_GAP = 2 ** 35 - 1;
/** The same of the upper end of a random gap: about 27 s. */
export const MAX_SENT_RANDOM_GAP = 2 ** 32 - 1;

/** What a frame of so many bytes takes of the frame memory: each begins at a word of its own. */
export const memoryOf = (length: number): number =>
  Math.ceil(Math.max(length, MIN_FRAME_BYTES) / 8) * 8;

export const memoryBytes = (frames: readonly Pick<GeneratorFrame, "data">[]): number =>
  frames.reduce((sum, { data }) => sum + memoryOf(data.length), 0);

/** What a file, a clipboard or a storage says of a frame beside its bytes. */
type Told = { readonly [Name in Exclude<keyof GeneratorFrame, "data">]?: unknown };

/**
 * The frame that somebody else's record describes, every number within what the unit takes and
 * nothing modified in a raw frame; null for what cannot be a frame.
 */
export function soundFrame(data: Uint8Array, told: Told): GeneratorFrame | null {
  const preamble = Number(told.preamble ?? 0);
  const tsNs = stampOf(told.tsNs ?? 0);
  const isFrame = data.length >= 1 && data.length <= MAX_FRAME_BYTES && tsNs !== null;
  if (!isFrame || !Number.isInteger(preamble) || preamble < 0 || preamble >= data.length) {
    return null;
  }
  const mode = (value: unknown) => (preamble === 0 ? Number(value) & 3 : 0);
  return {
    data,
    tsNs,
    preamble,
    gapWords: words(told.gapWords),
    gapMaxWords: words(told.gapMaxWords),
    badFcs: preamble === 0 && Boolean(told.badFcs),
    srcMode: mode(told.srcMode),
    dstMode: mode(told.dstMode),
    sportMode: mode(told.sportMode),
    dportMode: mode(told.dportMode),
    port: Number(told.port) === 1 ? 1 : 0,
  };
}

const words = (value: unknown) =>
  Math.min(Math.max(Math.round(Number(value) || 0), 0), MAX_GAP_WORDS);

function stampOf(value: unknown): bigint | null {
  const digits = String(value);
  return /^\d{1,20}$/.test(digits) ? BigInt.asUintN(64, BigInt(digits)) : null;
}
