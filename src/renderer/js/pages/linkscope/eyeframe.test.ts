/*
 * Feeds hand-made frames to an EyeReader and checks which eyes come out, and for which port.
 * `frame` builds the bytes and `eyesIn` plays them in pieces through a new reader, so no test sees
 * another's bands or sequence numbers. Since each point's error count is its place in the grid, a
 * band that is lost, doubled or out of order shows in the numbers.
 */
import { expect, it } from "vitest";
import { EyeReader } from "./eyeframe.ts";
import type { Eye } from "./records.ts";

interface Sent {
  readonly cols?: number;
  readonly rows: number;
  readonly row0?: number;
  readonly total?: number;
  readonly seq?: number;
  readonly pipe?: number;
}

/** A frame as the unit sends it; each point counts its own place in the whole grid as errors. */
function frame({ cols = 65, rows, row0 = 0, total = rows, seq = 1, pipe = 0 }: Sent): Buffer {
  // These 13 bytes and the 7 of `rest` make the 20 that come before the points. The sequence
  // number begins at byte 13, low byte first, and the 1 at byte 15 marks 1G.
  const head = Buffer.from([0x88, 0xb5, ...Buffer.from("KVKVEY"), 2, pipe, cols, rows, 3]);
  const rest = Buffer.from([seq, 0, 1, row0, total, 1, 0]);
  const points = Buffer.alloc(4 * cols * rows);
  // Four bytes a point: errors first, then the samples, left at 0. The tallest grid ends at 65 *
  // 241 - 1 = 15664, which fits 16 bits.
  for (let i = 0; i < cols * rows; i++) points.writeUInt16LE(row0 * cols + i, 4 * i);
  return Buffer.concat([head, rest, points]);
}

/** The whole eyes in a stream that arrives in the given pieces. */
function eyesIn(pieces: readonly Uint8Array[], portMap: [number, number] = [0, 1]) {
  const reader = new EyeReader(portMap, () => {});
  const found: { eye: Eye; port: number }[] = [];
  for (const piece of pieces) {
    reader.add(piece);
    // One piece may complete several frames, so the reader is emptied before the next is added.
    for (let next = reader.next(); next; next = reader.next()) found.push(next);
  }
  return found;
}

/**
 * Four bands of 49 rows and a last one of 241 - 196 = 45, numbered 7 to 11.
 */
const BANDS = [0, 49, 98, 147, 196].map((row0, i) =>
  frame({ rows: Math.min(49, 241 - row0), row0, total: 241, seq: 7 + i }),
);

it("finds eyes among other bytes, wherever a read ends", () => {
  // Begins like a mark and breaks off, and its last 0x88 lies right before a real frame's first.
  const noise = Buffer.from([0x88, 0xb5, 0x4b, 0x88]);
  const line = frame({ rows: 1 });
  const column = frame({ cols: 1, rows: 49, seq: 2 });
  const stream = Buffer.concat([noise, line, noise, column, noise]);
  for (let cut = 0; cut <= stream.length; cut++) {
    const found = eyesIn([stream.subarray(0, cut), stream.subarray(cut)]);
    expect(found.map(({ eye }) => [eye.cols, eye.rows])).toEqual([
      [65, 1],
      [1, 49],
    ]);
  }
});

it("passes over what cannot be an eye", () => {
  // In turn: a width that no sweep has, no rows, more than 241 in total, and a band that would end
  // at row 249 of 241.
  const wrong = [
    frame({ cols: 64, rows: 1 }),
    frame({ rows: 0, total: 1 }),
    frame({ rows: 1, total: 242 }),
    frame({ rows: 49, row0: 200, total: 241 }),
  ];
  expect(eyesIn([...wrong, frame({ rows: 1, seq: 9 })])).toHaveLength(1);
});

it("joins the bands of a tall grid, and takes a repeated one once", () => {
  const [first, second, ...rest] = BANDS as [Buffer, Buffer, ...Buffer[]];
  // The repeat has the number of the frame before it and is skipped; joined, it would not follow
  // on and would cost the whole grid.
  const [found, ...more] = eyesIn([first, second, second, ...rest]);
  expect(more).toEqual([]);
  expect(found?.eye).toMatchObject({ cols: 65, rows: 241, ps: 3, oneGig: true });
  expect(found?.eye.pts.map((point) => point?.err)).toEqual([...Array(65 * 241).keys()]);
});

it("waits for the next sweep when a band is missing", () => {
  const [first, , ...rest] = BANDS as [Buffer, ...Buffer[]];
  expect(eyesIn([first, ...rest])).toEqual([]);
  // Copies with new numbers, 20 to 24, in the low byte; BANDS itself stays as it was. Row 0 begins
  // a new grid.
  const again = BANDS.map((band, i) => Buffer.from(band).fill(20 + i, 13, 14));
  expect(eyesIn([first, ...rest, ...again])).toHaveLength(1);
});

it("gives each eye to the port that its pipe belongs to", () => {
  // Both have number 1, yet neither counts as a repeat: the last number is kept for each port.
  const frames = [frame({ rows: 1 }), frame({ rows: 1, pipe: 1 })];
  expect(eyesIn(frames).map(({ port }) => port)).toEqual([0, 1]);
  expect(eyesIn(frames, [1, 0]).map(({ port }) => port)).toEqual([1, 0]);
});
