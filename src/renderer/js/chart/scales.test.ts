/** The arithmetic behind the plain charts' scales, curves and short numbers. */

import { expect, it } from "vitest";
import { barScale, shortN } from "./barchart/scale.ts";
import { dataRange, fitted, niceStep, type Range } from "./linearchart/range.ts";
import { smooth } from "./linearchart/smooth.ts";
import { shortNumber } from "./numbers.ts";

const rounded = (values: readonly number[]) => values.map((value) => Math.round(value * 1e6) / 1e6);

it("writes counts in few characters", () => {
  const counts = [999, 999.6, 1234, 12345, 123456, 999999, 1234567, 123456789, 2e9];
  expect(counts.map(shortNumber)).toEqual([
    "999",
    "1000",
    "1.23k",
    "12.3k",
    "123k",
    "1000k",
    "1.23M",
    "123.5M",
    "2.00G",
  ]);
  expect([200, 1000, 2500, 1e7].map(shortN)).toEqual(["200", "1k", "2.5k", "10M"]);
});

it.each<[number, boolean, number, number[]]>([
  [0, true, 10, [1, 10]],
  [11, true, 100, [1, 10, 100]],
  [100, true, 100, [1, 10, 100]],
  [3, false, 4, [0, 1, 2, 3, 4]],
  [4.0001, false, 5, [0, 1, 3, 4, 5]],
  [37.5, false, 40, [0, 10, 20, 30, 40]],
  [101, false, 200, [0, 50, 100, 150, 200]],
])("ends the bars' scale of %d (log %s) at %d", (most, log, top, ticks) => {
  expect(barScale(most, log)).toMatchObject({ top, ticks });
});

it("keeps a count of one visible among thousands, and zero on the base line", () => {
  const { share } = barScale(1000, true);
  expect([0, 1, 1000].map(share)).toEqual([0, expect.closeTo(0.1, 2), 1]);
});

it.each<[Range | null, Range]>([
  [null, [-2, 2]],
  [
    [1, 1],
    [-1.475, 2.525],
  ],
  [
    [10, 20],
    [0, 21],
  ],
  [
    [-30, 50],
    [-34, 54],
  ],
  [
    [-5, -1],
    [-5.25, 0],
  ],
])("shows %j on a scale of %j", (values, range) => {
  expect(rounded(dataRange(values))).toEqual(range);
});

it.each<[Range | null, number, Range, number]>([
  [[40, 45], 180, [36, 48], 2],
  [[40, 45], 120, [35, 50], 5],
  [[40, 45], 80, [30, 50], 10],
  [[50, 50], 180, [47, 53], 1],
  [[100, 100], 180, [97.5, 100], 0.5],
  [[3, 80], 180, [0, 100], 20],
  [[3, 80], 120, [0, 100], 50],
  [null, 180, [0, 100], 0],
])("fits %j on a canvas %d high into %j of a percentage", (values, height, range, step) => {
  const fit = fitted([0, 100], values, height - 34);
  expect([...rounded(fit.range), fit.step]).toEqual([...range, step]);
});

it("cuts a span at round steps", () => {
  // whole ones from 1 on, as the labels are
  expect([1, 11, 60, 110].map((span) => niceStep(span, 5))).toEqual([0.2, 5, 20, 25]);
});

it("smooths without going beyond any two neighbours", () => {
  const data = [0, 10, 10, -40, -39, 5].map((v, t) => ({ t, v }));
  const curve = smooth(data);
  expect(curve).toHaveLength(41);
  for (const { t, v } of curve) {
    const [a, b] = [data[Math.floor(t)]?.v ?? 0, data[Math.ceil(t)]?.v ?? 0];
    expect(v).toBeGreaterThanOrEqual(Math.min(a, b) - 1e-9);
    expect(v).toBeLessThanOrEqual(Math.max(a, b) + 1e-9);
  }
  expect(smooth(data.slice(0, 2))).toEqual(data.slice(0, 2));
});
