/*
 * Checks the supply and temperature readings of the units, including the lowest and highest values
 * they remember. Readings vary slightly until a test sets them, and from then on they are exact.
 * Clearing restarts the remembered extremes at the present value, so each test clears before it
 * relies on them.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

test("rails breathe around their values, and are exact once they were set", () => {
  const tap = handleOf("tap");
  const live = capture.powerMonitor(tap);
  expect(Math.abs((live?.vccint ?? 0) - 0.97)).toBeLessThan(0.0031);
  expect(Math.abs((live?.tempC ?? 0) - 48)).toBeLessThanOrEqual(0.5);

  simSet("tap", "rails", "0.960,1.700,0.960");
  // Without this the minimum could still come from the varying readings before the rails were set.
  capture.powerClear(tap);
  expect(capture.powerMonitor(tap)).toMatchObject({ vccint: 0.96, vccaux: 1.7, vccintMin: 0.96 });
  simSet("tap", "rails", "0.925,1.800,0.960");
  simSet("tap", "temp", 51.5);
  // The extremes span both settings: 0.96 then 0.925 leaves a maximum of 0.96 and a minimum of
  // 0.925.
  expect(capture.powerMonitor(tap)).toMatchObject({
    ...{ vccint: 0.925, vccintMin: 0.925, vccintMax: 0.96, vccauxMax: 1.8, tempC: 51.5 },
  });
});

test("the core rail sags under the generator's load", async () => {
  const gen = handleOf("gen");
  simSet("gen", "rails", "0.970,1.800,0.970");
  simSet("gen", "sag", "0.88@1900");
  const frame = { data: Buffer.alloc(1500, 1), gapWords: 1 };
  expect(capture.pktgenLoad(gen, [frame], true)).toBe(true);
  capture.pktgenRoute(gen, 1);
  capture.fpgaWrite(gen, 0x0120, Buffer.from([0x04]));
  // Loading and routing alone put no load on the rail; it sags after the start.
  expect(capture.powerMonitor(gen)?.vccint).toBe(0.97);
  expect(capture.pktgenStart(gen, 1, 0)).toBe(true);
  await until(() => capture.powerMonitor(gen)?.vccint === 0.88);
  // Cleared while the rail is low, so the minimum found later comes from the time without any
  // reading.
  capture.powerClear(gen);
  await sleep(1000);
  capture.pktgenStop(gen);
  await sleep(1000);
  // Nobody looked while it sagged.
  expect(capture.powerMonitor(gen)).toMatchObject({ vccint: 0.97, vccintMin: 0.88 });
  capture.powerClear(gen);
  expect(capture.powerMonitor(gen)?.vccintMin).toBe(0.97);
});
