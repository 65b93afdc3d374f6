import { beforeEach, expect, test, vi } from "vitest";
import { simFail, simGet, useScenario } from "../../../sim/control.ts";
import * as capture from "../../main/capture.ts";
import { noteAside } from "../../main/selftest/leftaside.ts";
import { answer, run } from "../testing.ts";

let loop = 0;

beforeEach(async () => {
  useScenario({});
  loop = (await capture.handleForMac(simGet("loop", "mac"))) ?? -1;
});

test("what the unit refused to take back stands in the record too", async () => {
  const warned = vi.spyOn(console, "error").mockImplementation(() => {});
  capture.rawFrameSet(loop, true);
  simFail("loop", "SetRawFrame", -1, -1);
  const told = await answer("selftest --only loopback -d 2");
  const warnings = ["could not read the raw frame capture: the device refused it"];
  expect(told).toMatchObject({ passed: 1, failed: 0, warnings });
  expect(warned.mock.calls).toEqual([warnings]);
});

test("no test at all runs in place of one that the unit lacks, or that nobody named", async () => {
  const { code, output } = await run("selftest --only gps,idenity -d 2");
  expect(code).toBe(1);
  expect(output).toMatch(/^Kelvane Heron [\da-f:]+: this device has no test "gps" or "idenity"\n$/);
  const reason = 'this device has no test "gps"';
  expect(await answer("selftest --only gps -d 2")).toMatchObject({ supported: false, reason });
  await expect(run("selftest --only= -d 2")).rejects.toThrow("--only takes the ids of tests");
});

test("a capture of the tool begins with the settings that a killed self test had set aside", async () => {
  const features = capture.featuresGet(loop);
  if (!features) throw new Error("no features");
  const found = { ...features, Slicing: 1, SlicingLength: 100 };
  noteAside(simGet("loop", "mac"), { what: "capture features", found, set: { Slicing: 0 } });
  await answer("mirror start -d 2");
  expect(capture.featuresGet(loop)).toEqual({ ...features, Slicing: 1 });
  capture.featuresSet(loop, features);
  await answer("mirror start -d 2");
  expect(capture.featuresGet(loop)).toEqual(features);
});
