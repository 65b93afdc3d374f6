import { beforeEach, expect, test, vi } from "vitest";
import type { DetectorStatus } from "../core/shared/microburst.ts";
import type { UnitEntry } from "./devicehost/entry.ts";
import * as features from "./features.ts";

/** A unit whose firmware turns both detectors on at every write of its function mask. */
const unit = vi.hoisted(() => ({
  mask: 0x25,
  detectors: [false, false],
  switched: 0,
  refuses: false,
}));

vi.mock("./device/index.ts", () => ({
  featureMask(_device: unknown, raise: number, clear = 0) {
    const wanted = (unit.mask & ~clear) | raise;
    if (wanted !== unit.mask) unit.detectors = [true, true];
    unit.mask = wanted;
    return true;
  },
  microburst: (_device: unknown, port: number, clearPeaks: boolean) =>
    clearPeaks ? null : { enabled: unit.detectors[port] },
  microburstEnable(_device: unknown, port: number, on: boolean) {
    unit.switched++;
    if (unit.refuses) return false;
    unit.detectors[port] = on;
    return true;
  },
}));

let macs = 0;
let mac = "";
const found = () => ({ device: {}, info: { mac } }) as UnitEntry;
const status = (...enabled: boolean[]) =>
  enabled.map((on) => ({ enabled: on })) as [DetectorStatus, DetectorStatus];

beforeEach(() => {
  mac = `unit ${macs++}`;
  Object.assign(unit, { mask: 0x25, detectors: [false, false], switched: 0, refuses: false });
});

test("a port's detector runs alone, and the function rests when none is watched", () => {
  const entry = found();
  expect(features.set(entry, "microburst", 0, true)).toEqual({ microburst: [true, false] });
  expect([unit.mask, unit.detectors]).toEqual([0x27, [true, false]]);

  features.set(entry, "microburst", 1, true);
  features.set(entry, "microburst", 0, false);
  expect([unit.mask, unit.detectors]).toEqual([0x27, [false, true]]);

  features.set(entry, "microburst", 1, false);
  expect(unit.mask).toBe(0x25);
  expect(features.stateOf(entry)).toEqual({ microburst: [false, false] });
  expect(() => features.set(entry, "sketches", 0, true)).toThrow("unknown feature sketches");
});

test("a unit found again gets the remembered choice, a new one keeps its state", () => {
  unit.detectors = [false, true];
  unit.mask = 0x26;
  expect(features.quiet(found())).toEqual({ microburst: [false, true] });
  expect([unit.mask, unit.switched]).toEqual([0x26, 0]);

  features.set(found(), "microburst", 0, true);
  unit.mask = 0x27;
  const again = found();
  expect(features.quiet(again)).toEqual({ microburst: [true, false] });
  expect([unit.mask, unit.detectors]).toEqual([0x26, [true, false]]);

  // Without power, its function is back in reset.
  Object.assign(unit, { mask: 0x04, detectors: [false, false] });
  features.quiet(found());
  expect([unit.mask, unit.detectors]).toEqual([0x06, [true, false]]);
});

test("the choice is put back after the unit has changed it", () => {
  const entry = found();
  expect(features.reconcile(entry, status(true, true))).toEqual(status(true, true));

  features.set(entry, "microburst", 1, true);
  unit.detectors = [true, true];
  unit.switched = 0;
  expect(features.reconcile(entry, status(true, true))).toEqual(status(false, true));
  expect([unit.detectors, unit.switched]).toEqual([[false, true], 1]);
  expect(features.reconcile(entry, [null, status(true)[0]])[0]).toBe(null);
  expect(entry.features).toEqual({ microburst: [false, true] });

  unit.detectors = [true, true];
  unit.switched = 0;
  features.restore(entry);
  expect([unit.detectors, unit.switched]).toEqual([[false, true], 1]);
});

test("a choice that the unit refuses is none, and the status tells what it does", () => {
  const entry = found();
  unit.refuses = true;
  expect(features.set(entry, "microburst", 0, true)).toBe(false);
  expect([unit.mask, features.stateOf(entry)]).toEqual([0x25, { microburst: [false, false] }]);

  unit.refuses = false;
  features.set(entry, "microburst", 0, true);
  unit.refuses = true;
  expect(features.set(entry, "microburst", 0, false)).toBe(false);
  expect(features.reconcile(entry, status(false, false))).toEqual(status(false, false));
});
