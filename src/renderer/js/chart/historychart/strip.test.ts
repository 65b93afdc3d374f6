/*
 * Checks that stripPieces merges 5760 alternating runs, clean for nine seconds and lossy for one,
 * into fewer pieces than half the plot's pixels, while recordedAt still finds the losses.
 */
import { expect, it } from "vitest";
import { ageToU } from "../agechart/axis.ts";
import type { HistoryChart } from "../historychart.ts";
import type { CaptureSpan } from "./model.ts";
import { recordedAt, stripPieces } from "./strip.ts";

const NOW = 1_800_000_000;
const WIDTH = 800;
const xOf = (u: number) => WIDTH * (1 - u / 4);

it("has no more pieces than pixels after a night of short losses, and each loss is seen", () => {
  const runs: CaptureSpan[] = [];
  for (let from = NOW - 8 * 3600; from < NOW; from += 10) {
    runs.push({ from, to: from + 9, s: 1 }, { from: from + 9, to: from + 10, s: 2 });
  }
  const chart = {
    plotRect: () => ({ x: 0, y: 0, w: WIDTH, h: 100 }),
    rebuildNow: NOW,
    xOf,
    strip: () => runs,
  } as unknown as HistoryChart;
  const pieces = stripPieces(chart);
  expect(pieces.length).toBeLessThan(WIDTH / 2);
  const seen = (age: number) => recordedAt(pieces, xOf(ageToU(age)));
  expect([0.5, 1000.5, 28_000.5].map(seen)).toEqual(["lossy", "lossy", "lossy"]);
  // Five seconds ago lies within a clean run; 30 000 seconds is before the first run, which began
  // 28 800 seconds ago.
  expect([seen(5), seen(30_000)]).toEqual(["yes", "no"]);
});
