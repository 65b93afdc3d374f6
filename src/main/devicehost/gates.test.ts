/*
 * Pins the version, ordering and caching rules that decide how a unit's stream is read. Plain
 * tables cover the version comparison, while the readiness cases load the module again under a
 * pretended platform. Time is faked for each test and the platform put back after it, so no case
 * leaks into the next.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { versionAtLeast } from "../../core/shared/versions.ts";
import * as capture from "../capture.ts";
import type { UnitEntry } from "./entry.ts";
import { detectorRate, fresher, newerSeq } from "./gates.ts";

vi.mock("../capture.ts", () => ({ microburstGetRate: vi.fn() }));

const platform = process.platform;
beforeEach(() => vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => {
  vi.useRealTimers();
  Object.defineProperty(process, "platform", { value: platform });
});

// Parts compare as numbers: 100 passes 26, though as text it would sort before it.
test.each([
  ["1.13.0.0", [1, 13, 0], true],
  ["1.12.9.9", [1, 13, 0], false],
  ["1.4.100", [1, 4, 26], true],
  ["2.3.1", [2, 3, 2], false],
  ["2", [1, 9], true],
  ["1.x.3", [1, 0, 3], true],
  ["", [1, 4, 20], false],
  [null, [1, 4, 20], false],
])("driver %s against %j", (text, wanted, answer) => {
  expect(versionAtLeast(text, wanted)).toBe(answer);
});

test.each([
  ["linux", 480, "1.12.0.0", true],
  ["linux", 480, "1.11.9.0", false],
  ["win32", 480, "1.4.25.0", false],
  ["win32", 480, "1.4.26.0", true],
  ["darwin", 482, "2.0.9.0", false],
  ["freebsd", 480, "1.4.26.0", true],
  ["win32", 479, "1.0.0.0", true],
  ["win32", null, null, true],
])("%s, bitstream %s with driver %s can be read: %s", async (system, fpga, driver, ready) => {
  Object.defineProperty(process, "platform", { value: system });
  // The driver threshold is picked once, when the module loads, so it must load anew after the
  // platform is set.
  vi.resetModules();
  const { sectionsReady } = await import("./gates.ts");
  expect(sectionsReady({ info: { fpga, driver } } as UnitEntry)).toBe(ready);
});

test("sequences wrap, and a later time stamp wins over an earlier sequence", () => {
  // Across the wrap, (2 - 65535) & 0xffff is 3, so ahead; the reverse gives 65533, beyond 0x7fff,
  // so behind.
  expect([newerSeq(2, 65535), newerSeq(65535, 2), newerSeq(5, 5), newerSeq(5, null)]).toEqual([
    true,
    false,
    false,
    true,
  ]);
  expect([newerSeq(0x7fff, 0), newerSeq(0x8000, 0)]).toEqual([true, false]);

  const mark = { seq: 60, ts: 90 };
  expect(fresher({ sequence: 1, ts: 100 }, mark)).toBe(true);
  expect(fresher({ sequence: 99, ts: 80 }, mark)).toBe(false);
  expect(fresher({ sequence: 61, ts: 90 }, mark)).toBe(true);
  expect(fresher({ sequence: 60, ts: 90 }, mark)).toBe(false);
  // A zero time stamp cannot decide, so the sequence does, and 1 is behind 60.
  expect(fresher({ sequence: 1, ts: 0 }, mark)).toBe(false);
  expect(fresher({ sequence: 1, ts: 0 }, null)).toBe(true);
});

test("a port's detector rate is asked for once in two seconds", () => {
  const ask = vi.mocked(capture.microburstGetRate);
  ask.mockReturnValue({ forced: false, is1g: true });
  const entry = { info: { id: 0 } } as UnitEntry;
  expect(detectorRate(entry, 1)).toBe(true);

  // At exactly 2000 ms the kept answer still stands, and the null goes unseen until 2001 ms.
  ask.mockReturnValue(null);
  vi.advanceTimersByTime(2000);
  expect(detectorRate(entry, 1)).toBe(true);
  expect(ask).toHaveBeenCalledTimes(1);
  expect(detectorRate(entry, 0)).toBe(undefined);

  vi.advanceTimersByTime(1);
  expect(detectorRate(entry, 1)).toBe(undefined);
  expect(ask).toHaveBeenCalledTimes(3);
});
