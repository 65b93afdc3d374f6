/*
 * Feeds made-up eyes to the analysis and checks the openings, error rates, edge positions and
 * grades worked out from them. Whole grids come from a helper that draws a clean cross amid
 * errors, so that each opening follows from a count of steps. A single row and the two formatting
 * functions are tested on their own.
 */
import { expect, it } from "vitest";
import { fmtBytes } from "./amounts.ts";
import { analyse, analyseLine, qualWord } from "./analysis.ts";
import type { Eye } from "./records.ts";

/** A grid that is clean along a cross: so many steps to the left, right, up and down. */
function cross(steps: readonly [number, number, number, number], oneGig = false): Eye {
  // With 65 columns and 241 rows the centre is column 32, row 120, and a full line is 64 or 240
  // steps long. Up is towards row 0.
  const [left, right, up, down] = steps;
  const [cols, rows] = [65, 241];
  const pts = Array.from({ length: cols * rows }, (_, i) => {
    const [x, y] = [(i % cols) - 32, Math.floor(i / cols) - 120];
    const clean = (y === 0 && x >= -left && x <= right) || (x === 0 && y >= -up && y <= down);
    return { err: clean ? 0 : 100, smp: 65535 };
  });
  return { cols, rows, ps: 0, oneGig, pts };
}

it.each([
  [[16, 16, 40, 40], false, "Excellent"],
  [[12, 12, 40, 40], false, "Good"],
  [[12, 11, 40, 40], false, "Marginal"],
  [[23, 22, 40, 40], true, "Excellent"],
  [[17, 16, 40, 40], true, "Good"],
  [[16, 16, 40, 40], true, "Marginal"],
  [[16, 16, 18, 18], false, "Excellent"],
  [[16, 16, 18, 17], false, "Marginal"],
  [[0, 0, 40, 40], false, "Critical"],
] as const)("grades a cross of %j (1 Gb/s: %s) as %s", (steps, oneGig, verdict) => {
  expect(analyse(cross(steps, oneGig)).verdict).toBe(verdict);
});

it("tells where the clean part lies", () => {
  const m = analyse(cross([8, 24, 30, 90]));
  // The clean row runs from column 24 to 56, whose middle is 8 of 64 steps right of the centre.
  // Upright, (90 - 30) / 120 gives 0.5.
  expect(m).toMatchObject({ hOpen: 0.5, hMid: 0.125, vOpen: 0.5, vAsym: 0.5, ber: 0 });
  expect(m.floor).toBe(1 / 5_242_800);
});

it("finds nothing open around errors, or where the centre is missing", () => {
  const eye = cross([16, 16, 40, 40]);
  const centre = 120 * 65 + 32;
  for (const point of [{ err: 5, smp: 1000 }, undefined]) {
    const m = analyse({ ...eye, pts: eye.pts.with(centre, point) });
    expect(m).toMatchObject({ hOpen: 0, vOpen: 0, hMid: 0, vAsym: 0, verdict: "Critical" });
    // Each sample stands for 80 bits here. A missing centre counts as one error in one sample,
    // hence 1 / 80.
    expect(m.ber).toBe(point ? 5 / 80_000 : 1 / 80);
  }
});

it("knows an edge the better, the more errors lie just beyond it", () => {
  const errors = Array.from({ length: 65 }, (_, i) => (i < 10 ? 400 : 0));
  const pts = errors.map((err) => ({ err, smp: 65535 }));
  const flanks = analyseLine({ cols: 65, rows: 1, ps: 0, pts });
  // Columns 10 to 64 are clean, so the right edge is the end of the row.
  expect(flanks).toMatchObject({ leftUI: -22 / 64, rightUI: 0.5, hOpen: 54 / 64 });
  expect(flanks.sigmaL).toBeCloseTo(0.55 / 64);
  // No point lies beyond the right edge, so the counter's end value takes the place of an error
  // count.
  expect(flanks.sigmaR).toBeCloseTo((0.5 + 1 / Math.sqrt(65535)) / 64);
});

it("has a word for every share of a bit", () => {
  // Each limit belongs to the better grade, and shares beyond the last zone stay Excellent.
  expect([9.99, 10, 30, 50, 120].map(qualWord)).toEqual([
    "Critical",
    "Marginal",
    "Good",
    "Excellent",
    "Excellent",
  ]);
});

it("writes amounts of data in their unit", () => {
  expect([2.75e9, 1.5e12, 3.21e6, 4200, 12].map(fmtBytes)).toEqual([
    "2.75 GB",
    "1.50 TB",
    "3.2 MB",
    "4 kB",
    "12 B",
  ]);
});
