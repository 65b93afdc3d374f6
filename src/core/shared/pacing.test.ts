/*
 * Pins the pacing arithmetic and the shape walks to exact figures, so that a change in rounding
 * shows up as a failed case. The pacing cases go from a frame's wire length and a rate index to
 * idle bytes, words and seconds. The shape cases compare walked values with the cycle lengths and
 * populations derived from the same bounds.
 */
import { expect, it } from "vitest";
import {
  busySeconds,
  frameCost,
  frameSeconds,
  idleForIndex,
  isPause,
  rateIndexForPercent,
  wordsForIndex,
} from "./pacing.ts";
import { cycleSteps, population, SHAPE, walk } from "./shapewalk.ts";

// For 72 bytes at index 1, the base (72 + 12) * 256 = 21504 gains its shifts by 3 and 4, giving
// 25536; that is a slot of 99 whole bytes, less a frame cost of 80: 19.
it.each([
  [72, [4, 19, 38, 61, 88, 256, 592, 1264, 4623280]],
  [76, [8, 24, 44, 67, 96, 272, 624, 1328, 4843440]],
  [1512, [4, 289, 635, 1039, 1528, 4576, 10672, 22864, 83879440]],
])("the engine's silence at a rate index, for %i bytes on the wire", (wire, idles) => {
  expect([0, 1, 2, 3, 4, 8, 12, 16, 63].map((index) => idleForIndex(wire, index))).toEqual(idles);
});

it("a silence is at least a word, and a pause has no end", () => {
  expect([0, 1, 4].map((index) => wordsForIndex(72, index))).toEqual([1, 19 / 8, 11]);
  expect([63, 64, 70].map(isPause)).toEqual([false, true, true]);
  expect(wordsForIndex(72, 64)).toBe(Number.POSITIVE_INFINITY);
});

it("a frame takes the engine's words, and at 1 Gb/s its own time if that is longer", () => {
  expect([72, 76, 84, 524, 1512].map(frameCost)).toEqual([80, 80, 88, 528, 1520]);
  const ns = (wire: number, oneGig: boolean, words: number) =>
    frameSeconds({ wire, oneGig }, words) * 1e9;
  expect(ns(76, false, 1)).toBeCloseTo(70.4);
  // The frame's own 704 ns outlasts 3 words, but 998 + 2 words take 6400 ns.
  expect([ns(76, true, 1), ns(76, true, 998)].map(Math.round)).toEqual([704, 6400]);
  const busy = [false, true].map((oneGig) => busySeconds({ wire: 76, oneGig }) * 1e9);
  expect(busy.map((time) => time.toFixed(1))).toEqual(["70.4", "704.0"]);
});

it("only a share of nothing is the pause", () => {
  const shares = [150, 100, 95, 90, 75, 50, 30, 5, 1, 0.002, 0.001, 0, -5, Number.NaN];
  // 0.001 percent rounds to 66 and is clamped to 63, so a tiny share still sends; NaN fails the
  // comparison with 0 and pauses.
  const indices = [0, 0, 0, 1, 2, 4, 7, 17, 27, 62, 63, 64, 64, 64];
  expect(shares.map(rateIndexForPercent)).toEqual(indices);
});

const { flat, random, sweep, triangle, square } = SHAPE;

it("shapes reach both bounds, each held for a step", () => {
  const cycle = (shape: number, lo: number, hi: number) =>
    walk(shape, lo, hi, cycleSteps(shape, lo, hi) + 1);
  // A span of 40 gives a step of 3, and the last move is cut short from 39 to 40.
  expect(cycle(sweep, 0, 40)).toEqual([...Array(14).keys()].map((k) => 3 * k).concat(40, 0));
  const up = [0, 3, 6, 9, 12, 15, 18, 21, 24, 27, 30, 33, 36, 39, 40];
  const down = [37, 34, 31, 28, 25, 22, 19, 16, 13, 10, 7, 4, 1, 0];
  expect(cycle(triangle, 0, 40)).toEqual([...up, ...down]);
  expect([cycleSteps(sweep, 2, 200), cycleSteps(triangle, 0, 10)]).toEqual([17, 20]);
  // The step grows by 2 with each full 32 of span.
  expect([31, 32, 64].map((hi) => walk(sweep, 0, hi, 2)[1])).toEqual([1, 3, 5]);
  expect(walk(square, 2, 9, 4)).toEqual([2, 9, 2, 9]);
  for (const shape of [flat, sweep, triangle]) expect(walk(shape, 5, 5, 3)).toEqual([5, 5, 5]);
});

it("the random walk is the unit's own, and in the long run holds every value", () => {
  expect(walk(random, 0, 63, 12)).toEqual([49, 8, 12, 17, 51, 7, 50, 55, 25, 12, 9, 16]);
  // Equal bounds count as a span of one, so the draw also yields 6, above the upper bound.
  expect(walk(random, 5, 5, 8)).toEqual([6, 5, 5, 5, 6, 5, 6, 6]);
  expect(population(random, 3, 7)).toEqual([3, 4, 5, 6, 7]);
  // The 1000 values are midpoints of equal slices, so their mean is that of the bounds, 2 ** 31.
  const spread = population(random, 1, 2 ** 32 - 1);
  expect(spread).toHaveLength(1000);
  expect(spread.reduce((sum, value) => sum + value) / 1000 / 2 ** 31).toBeCloseTo(1);
});
