/*
 * Checks how driver versions compare, and which pairs of bitstream and driver count as readable on
 * each platform.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { DeviceInfo } from "./shared/devices.ts";
import { versionAtLeast } from "./shared/versions.ts";

const platform = process.platform;
afterEach(() => {
  Object.defineProperty(process, "platform", { value: platform });
});

// Parts compare as numbers, so 100 is above 26, and the first that differs decides. The x passes
// for 0.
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

// Bitstream 479 needs no particular driver, nor does null, which counts as 0. A platform without
// versions of its own goes by those of win32.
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
  // gates.ts picks its versions while it loads, so it has to be loaded anew after the platform is
  // set.
  vi.resetModules();
  const { sectionsReady } = await import("./gates.ts");
  expect(sectionsReady({ info: { fpga, driver } as DeviceInfo })).toBe(ready);
});
