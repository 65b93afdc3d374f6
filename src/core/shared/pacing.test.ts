import { expect, it } from "vitest";
import {
  frameCost,
  gapForIndex,
  idleForIndex,
  isPause,
  rateIndexForPercent,
  shareForGap,
  shareForIdle,
} from "./pacing.ts";
import { cycleSteps, population, SHAPE, walk } from "./shapewalk.ts";

it.each([
  [72, [4, 19, 38, 61, 88, 256, 592, 1264, 4623280]],
  [76, [8, 24, 44, 67, 96, 272, 624, 1328, 4843440]],
  [1512, [4, 289, 635, 1039, 1528, 4576, 10672, 22864, 83879440]],
])("the engine's silence at a rate index, for %i bytes on the wire", (wire, idles) => {
  expect([0, 1, 2, 3, 4, 8, 12, 16, 63].map((index) => idleForIndex(wire, index))).toEqual(idles);
});

it("gaps and shares follow the engine's words", () => {
  expect([72, 76, 84, 524, 1512].map(frameCost)).toEqual([80, 80, 88, 528, 1520]);
  expect([0, 1, 2, 3, 4, 8].map((index) => gapForIndex(72, index))).toEqual([1, 2, 5, 8, 11, 32]);
  expect([1, 4].map((index) => gapForIndex(1512, index))).toEqual([36, 191]);
  expect(shareForGap(72, 2)).toBe(87.5);
  expect(shareForIdle(72, 19)).toBeCloseTo(84.85);
  expect([shareForIdle(72, 0), shareForGap(72, 1)]).toEqual([8400 / 88, 8400 / 88]);
  expect(shareForGap(79, 1)).toBe(100);
});

it("a pause is silence, and no frame is no figure", () => {
  expect([63, 64, 70].map(isPause)).toEqual([false, true, true]);
  const pause = gapForIndex(72, 64);
  expect([pause, shareForGap(72, pause)]).toEqual([Number.POSITIVE_INFINITY, 0]);
  const none = [shareForGap(0, 5), shareForGap(72, 0), shareForIdle(0, 8), gapForIndex(0, 4)];
  expect(none).toEqual([null, null, null, null]);
});

it("only a share of nothing is the pause", () => {
  const shares = [150, 100, 95, 90, 75, 50, 30, 5, 1, 0.002, 0.001, 0, -5, Number.NaN];
  const indices = [0, 0, 0, 1, 2, 4, 7, 17, 27, 62, 63, 64, 64, 64];
  expect(shares.map(rateIndexForPercent)).toEqual(indices);
});

const { flat, random, sweep, triangle, square } = SHAPE;

it("shapes reach both bounds, each held for a step", () => {
  const cycle = (shape: number, lo: number, hi: number) =>
    walk(shape, lo, hi, cycleSteps(shape, lo, hi) + 1);
  expect(cycle(sweep, 0, 40)).toEqual([...Array(14).keys()].map((k) => 3 * k).concat(40, 0));
  const up = [0, 3, 6, 9, 12, 15, 18, 21, 24, 27, 30, 33, 36, 39, 40];
  const down = [37, 34, 31, 28, 25, 22, 19, 16, 13, 10, 7, 4, 1, 0];
  expect(cycle(triangle, 0, 40)).toEqual([...up, ...down]);
  expect([cycleSteps(sweep, 2, 200), cycleSteps(triangle, 0, 10)]).toEqual([17, 20]);
  expect([31, 32, 64].map((hi) => walk(sweep, 0, hi, 2)[1])).toEqual([1, 3, 5]);
  expect(walk(square, 2, 9, 4)).toEqual([2, 9, 2, 9]);
  for (const shape of [flat, sweep, triangle]) expect(walk(shape, 5, 5, 3)).toEqual([5, 5, 5]);
});

it("the random walk is the unit's own, and in the long run holds every value", () => {
  expect(walk(random, 0, 63, 12)).toEqual([49, 8, 12, 17, 51, 7, 50, 55, 25, 12, 9, 16]);
  expect(walk(random, 5, 5, 8)).toEqual([6, 5, 5, 5, 6, 5, 6, 6]);
  expect(population(random, 3, 7)).toEqual([3, 4, 5, 6, 7]);
  const spread = population(random, 1, 2 ** 32 - 1);
  expect(spread).toHaveLength(1000);
  expect(spread.reduce((sum, value) => sum + value) / 1000 / 2 ** 31).toBeCloseTo(1);
});
