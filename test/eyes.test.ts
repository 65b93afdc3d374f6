/** What the Link Scope makes of the eyes that a unit sends. */

import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, expect, it } from "vitest";
import { simPlug, simReset, simSet } from "../sim/library.ts";
import { handleOf } from "../sim/testing.ts";
import type { EyeScanSettings } from "../src/core/shared/unitrecords.ts";
import * as capture from "../src/main/capture.ts";
import { StreamLink } from "../src/main/streamlink.ts";
import { analyse } from "../src/renderer/js/pages/linkscope/analysis.ts";
import { EyeReader } from "../src/renderer/js/pages/linkscope/eyeframe.ts";
import { fitJitter } from "../src/renderer/js/pages/linkscope/jitterfit.ts";
import { pointOf } from "../src/renderer/js/pages/linkscope/ladder.ts";
import type { DeepPoint, Eye } from "../src/renderer/js/pages/linkscope/records.ts";
import { until } from "./until.ts";

const reader = new EyeReader([1, 0], () => {});
const stream = new StreamLink();
let tap = 0;

// The scans need a port that is prepared first: the unit is found, its transceiver register and
// speed mode are set, and then a register is pulsed.
beforeAll(async () => {
  simReset();
  simSet("*", "speed", 100);
  simPlug();
  await until(() => capture.deviceIds().length === 5);
  tap = handleOf("tap");
  // The register is read first so that only bit 0x20 is added and the others stay: 0x0003 would
  // become 0x0023.
  const power = capture.gtDrp(tap, 0, 0x82, false, 0)?.data ?? 0;
  capture.gtDrp(tap, 0, 0x82, true, power | 0x20);
  capture.setSpeedMode10G(tap, 0, true);
  capture.setSpeedMode10G(tap, 0, false);
  await sleep(600);
  // The value 2 is held for 35 ms before 0 replaces it, and the last wait lets that take hold
  // before a scan starts.
  for (const held of [2, 0]) {
    capture.fpgaWrite(tap, 0x0140, Uint8Array.of(held));
    await sleep(35);
  }
});

/**
 * Starts one scan and then polls: blocks from the unit go into the stream, the eye bytes in it go
 * on to the reader, and the reader gives an eye once it has a whole one. A poll without blocks
 * feeds an empty array and changes nothing.
 */
async function sweep(settings: EyeScanSettings): Promise<Eye> {
  expect(capture.eyeScanStart(tap, { port: 0, ...settings })).toBe(true);
  const found = await until(() => {
    stream.feed(capture.streamBlocks(tap) ?? new Uint8Array());
    reader.add(stream.takeEye().data);
    return reader.next();
  });
  expect(found.port).toBe(0);
  return found.eye;
}

/**
 * Eleven looks along the line and five along the column make 16 sweeps for one fit.
 */
const DEEP = [
  ...[0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10].map((prescale) => ({ line: true, prescale })),
  ...[0, 2, 4, 6, 8].map((prescale) => ({ column: true, prescale })),
];

async function deepScan(): Promise<DeepPoint[]> {
  const points: DeepPoint[] = [];
  // The sweeps run one after another because they share the stream and the reader. Run side by
  // side, their results would mix.
  for (const look of DEEP) {
    points.push(pointOf(await sweep(look)));
  }
  return points;
}

const GRID = { fine: true, verticalStep: 1 };

it("measures a good eye, and tells its two kinds of jitter apart", async () => {
  const eye = await sweep(GRID);
  expect(eye).toMatchObject({ cols: 65, rows: 241 });
  const { hOpen, vOpen, verdict } = analyse(eye);
  // The openings are shares of the whole, compared as full percentages: 0.534 would count as 53.
  expect([hOpen, vOpen].map((share) => Math.round(share * 100))).toEqual([53, 39]);
  expect(verdict).toBe("Excellent");
  const jitter = fitJitter(await deepScan(), false, eye.cols);
  expect(jitter?.fit).toMatchObject({ dj: 28, rj: 1.7, pe: 47, rjBound: false, djBound: false });
});

it("finds a poor eye nearly closed at one error in 1e12", async () => {
  // The setting stays until the next test replaces it, so the first test has to run before this
  // one to see the good eye.
  simSet("tap", "eye.a", "poor");
  expect(analyse(await sweep(GRID)).verdict).toBe("Marginal");
  const jitter = fitJitter(await deepScan(), false, 65);
  // With 0 digits, a difference below 0.5 is accepted: anything between 6.0 and 7.0.
  expect(jitter?.marks.pe).toBeCloseTo(6.5, 0);
});

it("finds errors in the middle of a bad eye, and nothing to fit", async () => {
  simSet("tap", "eye.a", "bad");
  expect(analyse(await sweep(GRID)).verdict).toBe("Critical");
  // An eye with errors in its middle gives no fit at all, and null says so.
  expect(fitJitter(await deepScan(), false, 65)).toBeNull();
});
