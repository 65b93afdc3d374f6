/*
 * Holds the estimates and choices behind a scan to fixed numbers: a sweep's time and its cost in
 * bits, the further looks of a deep scan, and which modules count as copper. The first two tests
 * ask a fresh `Volumes` before and after it learns, so the order of their calls matters.
 */
import { expect, it } from "vitest";
import type { DeviceRecord } from "../../types.ts";
import { deepPlan } from "./ladder.ts";
import { isCopper } from "./modules.ts";
import { type ScopePort, scopeOf } from "./state.ts";
import { likelySeconds, longestSeconds, type Sweep, Volumes } from "./sweeps.ts";

const sweep = (shape: Sweep["shape"], ps = 0, oneGig = false): Sweep => ({ shape, ps, oneGig });

it("a sweep's time follows its points and their errors", () => {
  const tall = sweep("65x241");
  expect(longestSeconds(tall)).toBeCloseTo(8.56, 2);
  // One clean point, two with errors at or past the counter's end, and one left out: such an eye
  // brings the estimate from 9.11 s to below 8.5.
  const pts = [{ err: 0, smp: 65535 }, { err: 65535, smp: 1 }, undefined, { err: 131070, smp: 1 }];
  const eye = { cols: 2, rows: 2, ps: 0, pts };
  const volumes = new Volumes();
  expect(likelySeconds(tall, volumes, null)).toBeCloseTo(8.56 + 0.55, 2);
  expect(likelySeconds(tall, volumes, eye)).toBeLessThan(8.5);
  volumes.learn(tall, 10.3125e9);
  expect(likelySeconds(tall, volumes, eye)).toBeCloseTo(1 + 0.6 + 0.55, 2);
});

it("a sweep costs what its port's last one alike took, and one that nobody knows twice the step below", () => {
  const volumes = new Volumes();
  expect(volumes.price(sweep("65x241"))).toBe(22e9);
  expect(volumes.price(sweep("L", 11))).toBe(2 * 141.9e9);
  expect(volumes.price(sweep("33", 3))).toBe(0);
  volumes.learn(sweep("L", 11), 5e9);
  expect(volumes.price(sweep("L", 11))).toBe(5e9);
});

// A look is written as its shape and then its `ps`: "330" is shape 33 at 0, "L10" shape L at 10.
// Build 406 carries the lines on to 10, and 407 adds columns at every second step.
it.each([
  [395, false, "L0 L1 L2 L3 L4 L5"],
  [405, true, "330 331 332 333 334 335"],
  [406, false, "L0 L1 L2 L3 L4 L5 L6 L7 L8 L9 L10"],
  [407, false, "L0 L1 L2 L3 L4 L5 L6 L7 L8 L9 L10 C0 C2 C4 C6 C8"],
  [480, true, "L0 L1 L2 L3 L4 L5 L6 L7 C0 C2 C4 C6"],
])("the looks of a deep scan on build %i, at 1 Gb/s: %o", (fpga, oneGig, looks) => {
  const unit = { mac: null, fpga } as DeviceRecord;
  const scope = scopeOf({ deviceId: () => 1, device: () => unit });
  // A copy with the speed filled in, which a new port lacks until a reading tells.
  const port: ScopePort = { ...scope.ports[0], oneGig };
  expect(
    deepPlan(scope, port)
      .map(({ shape, ps }) => `${shape}${ps}`)
      .join(" "),
  ).toBe(looks);
});

it("knows a copper module with a PHY of its own", () => {
  const module = (byte: number, value: number) => {
    const bytes = new Uint8Array(128);
    bytes[byte] = value;
    return { present: true, raw: btoa(String.fromCharCode(...bytes)) };
  };
  // Each has one byte set among 128 zeros, so every one of these marks has to suffice alone.
  const copper = [module(2, 0x22), module(6, 0x08), module(36, 0x16), module(36, 0x1c)];
  expect(copper.every(isCopper)).toBe(true);
  const others = [module(2, 0x21), module(6, 0x10), { present: false, raw: "" }, null];
  expect(others.some(isCopper)).toBe(false);
});
