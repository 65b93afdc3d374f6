import { expect, it } from "vitest";
import type { GeneratorRow } from "../records.ts";
import { row } from "../testing.ts";
import { fits, fitting, inSequence, type Pick } from "./picks.ts";

const picked = (rows: readonly GeneratorRow[], isNew = false): Pick[] =>
  rows.map((each) => ({ row: each, isNew }));
const rowsOf = (size: number, count: number) => Array.from({ length: count }, () => row(size));

it("takes as many frames as there is room for, and passes over one that is too long", () => {
  const table = picked(rowsOf(1000, 8));
  const offered = [row(10_000), ...rowsOf(1000, 9)];
  expect(fitting(table, offered)).toEqual(offered.slice(1, 9));
  expect(fitting(picked(rowsOf(20, 250)), rowsOf(20, 9))).toHaveLength(5);
  expect(fitting(picked(rowsOf(1, 300)), [row(1)])).toEqual([]);
});

it("fits up to the last place and the last byte, unticked rows included", () => {
  expect([0, 1, 255, 256].map((count) => fits(picked(rowsOf(60, count))))).toEqual([
    ...[false, true, true, false],
  ]);
  const full = rowsOf(8192, 2);
  expect(fits(picked(full))).toBe(true);
  expect(fits(picked([...full, { ...row(60), enabled: false }]))).toBe(false);
});

it("keeps the spacing within a source, and leaves no silence between two", () => {
  const at = (...stamps: readonly bigint[]) => stamps.map((tsNs) => ({ ...row(60), tsNs }));
  const stamps = (...runs: readonly (readonly Pick[])[]) =>
    inSequence(runs.flat()).map(({ tsNs }) => tsNs);
  const table = picked(at(100n, 150n));
  const added = picked(at(9_000_000n, 9_000_020n, 9_000_070n), true);
  expect(stamps(added)).toEqual([9_000_000n, 9_000_020n, 9_000_070n]);
  expect(stamps(table, added)).toEqual([100n, 150n, 150n, 170n, 220n]);
  // put between two rows of the table
  expect(stamps(table.slice(0, 1), added.slice(0, 2), table.slice(1))).toEqual([
    ...[100n, 100n, 120n, 120n],
  ]);
  expect(stamps(table, added.toReversed())).toEqual([100n, 150n, 150n, 100n, 80n]);
  expect(stamps(table, picked(at(900n, 0n), true)).at(-1)).toBe(0n);
});
