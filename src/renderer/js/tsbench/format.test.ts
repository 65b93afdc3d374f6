/*
 * Checks how the bench writes its figures, among others at the borders where the unit, the number
 * of digits or the wording changes. The formatters are called directly with plain numbers, and the
 * texts are compared whole. They are English with a decimal point, so the cases need a locale that
 * writes them so.
 */
import { expect, it } from "vitest";
import { ageText, fmtNs, fmtPeriod, fmtPpm, ppmOf, wholeSpan, windowLabel } from "./format.ts";

it.each([
  [5, "5.0 ns"],
  [0.06, "0.1 ns"],
  [-0.04, "0.0 ns"],
  [250, "250 ns"],
  [1500, "1.50 µs"],
  [-85_000, "-85.00 µs"],
  [1_234_567, "1.235 ms"],
  [null, "—"],
  [Number.NaN, "—"],
])("writes %d ns as %s", (ns, text) => {
  expect(fmtNs(ns)).toBe(text);
});

it("writes deviations as shares of the period", () => {
  expect([5, 0.06, -12_000, null].map(ppmOf(1e6))).toEqual([
    "5.000 ppm",
    "0.0600 ppm",
    "-12000.0 ppm",
    "—",
  ]);
  expect([0, -0.00001, 12.34].map(fmtPpm)).toEqual(["0.0000 ppm", "0.0000 ppm", "12.3 ppm"]);
});

it("parts a period's digits into threes", () => {
  // Rounding comes before grouping: 99,999.96 first becomes 100000.0 and then gets its space,
  // while 512 is too short for one.
  expect([1_000_435.2, 99_999.96, 512].map(fmtPeriod)).toEqual([
    "1\u202f000\u202f435.2 ns",
    "100\u202f000.0 ns",
    "512.0 ns",
  ]);
});

it("names a window by the time it spans", () => {
  const label = (n: number, perSecond: number) =>
    windowLabel({ n, min: 0, max: 0, mean: 0, sd: 0 }, perSecond);
  expect([label(4000, 1000), label(3600, 1), label(600, 1), label(90, 1)]).toEqual([
    "last 4.0 s",
    "last 1.0 h",
    "last 10 min",
    "last 90 s",
  ]);
  expect([windowLabel(null, 1), wholeSpan(5), wholeSpan(3600)]).toEqual([
    "last samples",
    "5 s",
    "60 min",
  ]);
});

it("counts ages back from now", () => {
  expect([0, -30, -119, -120, -150].map(ageText)).toEqual([
    "now",
    "-30 s",
    "-119 s",
    "-2 min",
    "-2 min 30 s",
  ]);
});
