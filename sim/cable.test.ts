/*
 * Checks the cable diagnostics of two simulated units: the copper unit's test, which is awaited,
 * and the single-pair unit's running report and test modes. The tests set keys with simSet and
 * compare what capture reads back. Both use the units plugged in once before them.
 */
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

/**
 * Speed codes without a rate: DOWN while port b is in a test mode, UNKNOWN while its cable is
 * tested.
 */
const DOWN = 5;
const UNKNOWN = 4;

beforeAll(async () => {
  simReset();
  simSet("*", "speed", 20);
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

const speeds = (name: string) =>
  capture.linkStatus(handleOf(name))?.rj45?.map((port) => port.speed);

test("the copper PHY tests its cable beside a gigabit link, and cannot be asked meanwhile", async () => {
  const cu = handleOf("cu");
  // Four states, a slash and four lengths; they come back as status and lengthMeters.
  simSet("cu", "cable.b", "0,1,0,0/12,7,12,12");
  // Not awaited yet, so that the link can be read during the test.
  const running = capture.cableTest1G(cu, 1);
  await until(() => speeds("cu")?.[1] === UNKNOWN);
  expect(speeds("cu")).toEqual([2, UNKNOWN]);
  expect(await running).toEqual({ status: [0, 1, 0, 0], lengthMeters: [12, 7, 12, 12] });
  expect(speeds("cu")).toEqual([2, 2]);
  expect(capture.statisticsV1(cu)?.linkDown).toBe(0);

  simSet("cu", "cable.a", "invalid");
  expect(await capture.cableTest1G(cu, 0)).toBeNull();
});

test("the single-pair PHY reports its pair, and stands still in a test mode", async () => {
  const spe = handleOf("spe");
  const ports = () => capture.cableDiag(spe)?.ports ?? [];
  const up = { state: 3, lengthMeters: 25, fault: 0, sqi: 7, mse: 347 };
  expect(ports()).toMatchObject([
    { ...up, resolvedRole: 1, lpAdvM: 0x4000 },
    { ...up, resolvedRole: 0, lpAdvM: 0x4010 },
  ]);
  expect(capture.startCableTest(spe, 0)).toBe(true);
  expect(ports()[0]).toMatchObject({ state: 2, sqi: 0xff, mse: 0xffff, lpAdvL: 0 });
  await until(() => ports()[0]?.sqi === 7);
  expect(ports()[0]?.state).toBe(3);

  expect(capture.t1lTestMode(spe, 1, 2)).toBe(0);
  expect(speeds("spe")).toEqual([0, DOWN]);
  expect(ports()[1]).toMatchObject(up);
  expect(capture.t1lTestMode(spe, 1, 0)).toBe(0);
  expect(speeds("spe")).toEqual([0, 0]);

  // The first two values come back as fault 1 and length 12.
  simSet("spe", "pair.a", "1,12,0,65535");
  expect(ports()[0]).toMatchObject({ state: 3, fault: 1, lengthMeters: 12, sqi: 0xff });
  expect(capture.t1lTestMode(handleOf("cu"), 0, 1)).toBe(-5);
});
