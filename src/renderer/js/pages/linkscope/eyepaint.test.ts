/*
 * Checks the numbers behind the eye's picture without a canvas: error rates become places on a
 * scale, places become colours, and a grid of values is drawn out to more pixels. The grids are
 * small or regular enough that the expected pixels can be worked out by hand.
 */
import { expect, it } from "vitest";
import { cellT, fieldOf, tRGB } from "./eyecolours.ts";
import { blurRadius, drawnOut } from "./eyeraster.ts";
import type { Eye } from "./records.ts";

it("has one colour for each error rate", () => {
  expect([-1, 0, 0.16, 0.25, 0.5, 0.75, 1, 2].map(tRGB)).toEqual([
    [0, 0, 0],
    [0, 0, 0],
    [37, 192, 222],
    [69, 245, 140],
    [255, 169, 36],
    [183, 31, 8],
    [144, 12, 0],
    [144, 12, 0],
  ]);
  // By its rate, 65535 in 1e12 would lie below the floor; a full counter is put at the top before
  // that is reckoned.
  expect(cellT(65535, 1e12, -7)).toBe(1);
  expect(cellT(0, 1e7, -7)).toBe(0);
  expect(cellT(0, 1e6, -7)).toBeGreaterThan(0.1); // a shorter look has seen less
  // 6 in 10 is held to one half, the scale's end.
  expect(cellT(6, 10, -7)).toBe(1);
});

const grid = (cols: number, rows: number): Eye => ({ cols, rows, ps: 0, pts: [] });

it("smooths rows only where they lie closer than columns", () => {
  expect(blurRadius(grid(65, 49), 600, 300)).toBe(0);
  expect(blurRadius(grid(65, 241), 600, 300)).toBe(3);
  const values = new Float32Array(65 * 241);
  // A single point in the very middle, whose seven pixels across have their centre at offset 3.
  values[120 * 65 + 32] = 1;
  const drawn = drawnOut(values, grid(65, 241), 7 * 65, 241);
  const column = Array.from({ length: 241 }, (_, row) => drawn[(row * 65 + 32) * 7 + 3] ?? 0);
  expect(column.flatMap((value, row) => (value > 0 ? [row - 120] : []))).toEqual([
    -3, -2, -1, 0, 1, 2, 3,
  ]);
  expect(column.reduce((sum, value) => sum + value)).toBeCloseTo(1);
});

it("draws straight slopes out straight, and goes through the points", () => {
  const slope = Float32Array.from(
    { length: 33 * 25 },
    (_, i) => (i % 33) + 100 * Math.floor(i / 33),
  );
  const drawn = drawnOut(slope, grid(33, 25), 99, 75);
  // every third pixel lies on a point, the others a third of the way to the next
  expect(drawn[1 * 99 + 1]).toBeCloseTo(0);
  // Pixel (49, 31) is the centre of column 16, row 10: 16 + 100 * 10.
  expect(drawn[31 * 99 + 49]).toBeCloseTo(1016);
  expect(drawn[32 * 99 + 50]).toBeCloseTo(1016 + 100 / 3 + 1 / 3, 3);
});

it("takes a missing point for one full of errors", () => {
  const clean = { err: 0, smp: 65535 };
  const { values } = fieldOf({ cols: 3, rows: 1, ps: 0, pts: [clean, undefined, clean] });
  expect([...values]).toEqual([0, 1, 0]);
});
