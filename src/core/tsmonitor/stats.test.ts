/*
 * Checks Stat and the plain functions beside it against figures worked out by hand. Values go in
 * through add() or addWeighted(); the running sums answer overall(), while the last values kept
 * answer window(). Histograms draw on either of the two, and most cases here pin down where their
 * bins start and how wide they become.
 */
import { describe, expect, it } from "vitest";
import { erf, niceStep, phaseNs, Stat, tieSlope } from "./stats.ts";

function filled(stat: Stat, values: readonly number[]): Stat {
  for (const value of values) stat.add(value);
  return stat;
}

describe("a stream of values", () => {
  it("tells figures of its last values and of all", () => {
    const stat = new Stat(3);
    expect([stat.overall(), stat.window(), stat.histogram()]).toEqual([null, null, null]);
    stat.add(1e6);
    expect(stat.overall()).toEqual({ n: 1, min: 1e6, max: 1e6, mean: 1e6, sd: 0 });
    expect(stat.histogram()).toBeNull();
    // The fourth value pushes 1e6 out of the window of three, but overall() keeps it. Deviations
    // of 0.5 and 1.5 on both sides give squares of 5 over 4 values, hence the 1.25.
    filled(stat, [1e6 + 1, 1e6 + 2, 1e6 + 3]);
    expect(stat.win).toEqual([1e6 + 1, 1e6 + 2, 1e6 + 3]);
    expect(stat.window()).toMatchObject({ n: 3, min: 1e6 + 1, mean: 1e6 + 2 });
    expect(stat.overall()).toMatchObject({ n: 4, min: 1e6, max: 1e6 + 3, mean: 1e6 + 1.5 });
    expect(stat.overall()?.sd).toBeCloseTo(Math.sqrt(1.25), 9);
  });

  it("counts a weighted value like as many single ones", () => {
    // Size 0 keeps no window, so the table and the running sums are compared alone.
    const [single, weighted] = [new Stat(0, { all: true }), new Stat(0, { all: true })];
    filled(single, [3, 7, 7, 7, 4]);
    for (const [x, w] of [
      [3, 1],
      [9, 0],
      [7, 3],
      [9, -1],
      [4, 1],
    ] as const) {
      // Weights of 0 and -1 are skipped whole; otherwise the 9 would become the maximum.
      weighted.addWeighted(x, w);
    }
    expect(weighted.all).toEqual(single.all);
    expect(weighted.overall()?.sd).toBeCloseTo(single.overall()?.sd ?? 0, 12);
  });
});

describe("a histogram", () => {
  it("of equal values has a width all the same", () => {
    // With no spread the range becomes -0.5 to 0.5 and the step the floor of 1. The bins then
    // start at -1, and the zeros land in the second.
    const stat = filled(new Stat(10), [0, 0, 0, 0]);
    expect(stat.histogram()).toMatchObject({
      first: -1,
      step: 1,
      counts: [0, 4],
      expected: [0, 0],
    });
    // On a grid of 5 the one bin is centred on the value: -2.5 to 2.5.
    expect(stat.histogram(31, 0, 5)).toMatchObject({ first: -2.5, step: 5, counts: [4] });
  });

  it("has a bin around each place that the clock can hit", () => {
    const deltas = [
      1e6, 999_995, 1e6, 1e6, 1_000_005, 1e6, 999_995, 1_000_010, 1e6, 1_000_005, 1e6,
    ];
    const stat = filled(new Stat(0, { all: true }), deltas);
    const drawn = stat.histogram(31, stat.mean, 5, true);
    expect(drawn).toMatchObject({ step: 5, counts: [2, 6, 2, 1], below: 0, above: 0 });
    // The mean is 0.909 above 1e6, the most frequent value. Its bin starts at -0.909 - 2.5 =
    // -3.409, and one more bin of 5 below it takes in 999_995.
    expect(drawn?.first).toBeCloseTo(-8.409, 3);
  });

  it.each([
    [310, 12.8],
    [31 * 20, 19.2],
    [31 * 50, 51.2],
    [31 * 100, 100],
  ])("of a range of %d ns has bins of %d ns on a grid of 6.4 ns", (range, step) => {
    // The raw widths are 10, 20, 50 and 100. Below 8 * 6.4 = 51.2 they are rounded to whole grid
    // steps, 10 to two of them; 100 is wide enough to stay round.
    const stat = filled(new Stat(2), [0, range]);
    expect(stat.histogram(31, 0, 6.4)?.step).toBeCloseTo(step, 9);
  });

  it("among equally frequent values is centred on the one that got there first", () => {
    const stat = filled(new Stat(10), [0, 5, 5, 0, 12]);
    // Bins of two clocks show which of them it is.
    const drawn = stat.histogram(1.2, 0, 5);
    // The second 5 comes before the second 0, so the bin of 10 is centred on 5 and starts at 0;
    // centred on 0 it would start at -5.
    expect([drawn?.step, drawn?.first]).toEqual([10, 0]);
  });

  it("counts far-off values outside its bins, and has 200 of these at most", () => {
    const stat = filled(new Stat(0, { all: true }), [...Array(99).fill(0), 1e6]);
    // The mean is 10_000 and sd about 99_500, so the bins end near 408_000, well short of 1e6.
    expect(stat.histogram(31, 0, 0, true)?.above).toBe(1);
    // A step of 10 would need 100_000 bins; the 200 allowed reach only to 2000.
    const wide = filled(new Stat(2), [0, 1e6]).histogram(1e5);
    expect([wide?.counts.length, wide?.above]).toEqual([200, 1]);
  });
});

it("rounds bin widths up to 1, 2 or 5 times a power of ten", () => {
  const raw = [0, -3, Number.NaN, 3, 12, 100, 101];
  expect(raw.map((each) => niceStep(each))).toEqual([1, 1, 1, 5, 20, 100, 200]);
  // 0.0003 alone would give 0.0005, which the floor overrides.
  expect(niceStep(0.0003, 0.005)).toBe(0.005);
});

it("knows the error function", () => {
  expect(erf(1)).toBeCloseTo(0.8427008, 6);
  expect(erf(-0.5)).toBeCloseTo(-0.5204999, 6);
});

it("folds a timestamp onto the nearest full second", () => {
  // Exactly half a second counts as before the next one. The last stamp is the largest that 64
  // bits hold.
  const stamps = [0n, 499_999_999n, 500_000_000n, 1_999_999_999n, 2n ** 64n - 1n];
  expect(stamps.map(phaseNs)).toEqual([0, 499_999_999, -500_000_000, -1, -290_448_385]);
});

it("fits one line to the frames of all seconds", () => {
  // Points on y = 2x, told from the first frame of each second.
  const second = (n0: number) => ({ n0, u0: 2 * n0, c: 3, sx: 3, sy: 6, sxx: 5, sxy: 10 });
  // Each second has the points (0, 0), (1, 2) and (2, 4) from its own first frame; n0 and u0 move
  // them to their places in the run.
  expect(tieSlope([second(1), second(4), second(9)])).toBeCloseTo(2, 12);
  // Both frames have the same number, so no slope can be told and the answer is 0 instead of a
  // division by zero.
  expect(tieSlope([{ n0: 0, u0: 0, c: 2, sx: 0, sy: 5, sxx: 0, sxy: 0 }])).toBe(0);
  expect(tieSlope([])).toBe(0);
});
