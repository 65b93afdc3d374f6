/**
 * Frames that a test knows again: each byte follows from the set, the frame's place in it, the
 * round and the unit, so what comes back is compared with frames built anew.
 */

import { MIN_FRAME_BYTES } from "../../core/shared/generatorframe.ts";
import { ascii, cat, hex, u8, u16, u32 } from "../protoframes/bytes.ts";

/** A byte after another of the PRBS-31 sequence, which has long runs and no DC content. */
export function prbs31(seed: number): () => number {
  let register = seed || 0x7fffffff;
  return () => {
    for (let step = 0; step < 8; step++) {
      const bit = ((register >>> 30) ^ (register >>> 27)) & 1;
      register = ((register << 1) | bit) & 0x7fffffff;
    }
    return register & 0xff;
  };
}

export type Fill = "counting" | "prbs";

const SOURCES: Readonly<Record<Fill, (index: number, set: number) => (at: number) => number>> = {
  counting: (index) => (at) => at * 31 + index * 7,
  prbs: (index, set) => prbs31(0x5eed0000 + set * 977 + index),
};

/** A destination that no network has, and a type that stands for local experiments. */
const ADDRESS = hex("02 4B 56 54");
const EXPERIMENT = 0x88b5;

/** How every frame of a round begins, and no frame of the round before. */
export const roundTag = (round: number): Buffer => cat(ADDRESS, u8(round));

export interface TestFrame {
  /** With the checksum that the unit adds. */
  readonly wireLength: number;
  readonly index: number;
  /** The set's place among all sets. */
  readonly setId: number;
  readonly round: number;
  readonly mac: string | null;
  readonly fill: Fill;
}

const NO_MAC = "0:0:0:0:0:0";

/** The bytes of a frame whose length on the wire is given. */
export const templateLength = (wireLength: number): number =>
  Math.max(MIN_FRAME_BYTES, wireLength - 4);

export function buildFrame({ wireLength, index, setId, round, mac, fill }: TestFrame): Buffer {
  const frame = Buffer.alloc(templateLength(wireLength));
  const head = cat(
    roundTag(round),
    u8(index),
    (mac || NO_MAC).split(":").map((part) => Number.parseInt(part, 16)),
    u16(EXPERIMENT),
    ascii("KVST"),
    u16(index),
    u16(frame.length),
    u32(round),
    u8(setId),
  );
  frame.set(head);
  const next = SOURCES[fill](index, setId);
  for (let at = head.length; at < frame.length; at++) frame[at] = next(at);
  return frame;
}
