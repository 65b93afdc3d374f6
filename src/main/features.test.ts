/*
 * Drives the detector choices against a fake unit in memory, whose mask and two detector flags
 * stand for the hardware. The mocked device calls change that state, and the tests compare it with
 * what `features` returns and remembers. Notes set through `noteDetector` play the part of a
 * script, and assigning `unit.detectors` directly plays a unit that changed by itself.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { noteDetector, notedDetector } from "../core/detectornotes.ts";
import type { DetectorStatus } from "../core/shared/microburst.ts";
import type { UnitEntry } from "./devicehost/entry.ts";
import * as features from "./features.ts";

/** A unit whose firmware turns both detectors on at every write of its function mask. */
const unit = vi.hoisted(() => ({
  mask: 0x25,
  detectors: [false, false],
  switched: 0,
  refuses: false,
  isCaptured: false,
}));

vi.mock("../core/memcapture.ts", () => ({
  // With a handle always present, `isCaptured` alone decides whether the port that was not clicked
  // counts as in use by a capture.
  hasHandle: () => true,
  isCaptured: () => unit.isCaptured,
}));

vi.mock("./device/index.ts", () => ({
  REG: {},
  fpgaPeek: () => [unit.mask],
  featureMask(_device: unknown, raise: number, clear = 0) {
    // Clearing comes before raising, so a bit named in both ends up set.
    const wanted = (unit.mask & ~clear) | raise;
    // Raising 0x02 in a mask of 0x27 changes nothing and leaves the detectors alone; from 0x25 it
    // turns both on.
    if (wanted !== unit.mask) unit.detectors = [true, true];
    unit.mask = wanted;
    return true;
  },
  microburst: (_device: unknown, port: number, clearPeaks: boolean) =>
    clearPeaks ? null : { enabled: unit.detectors[port] },
  microburstEnable(_device: unknown, port: number, on: boolean) {
    // Counted before the refusal, so refused attempts are included.
    unit.switched++;
    if (unit.refuses) return false;
    unit.detectors[port] = on;
    return true;
  },
}));

let macs = 0;
let mac = "";
/**
 * Each call gives an entry without `features` but with the same MAC, like a unit that comes back
 * after a drop-out.
 */
const found = () => ({ device: {}, info: { mac } }) as UnitEntry;
const status = (...enabled: boolean[]) =>
  enabled.map((on) => ({ enabled: on })) as [DetectorStatus, DetectorStatus];

beforeEach(() => {
  // Choices stay in a module-wide map by MAC between tests, so each test needs a name of its own.
  mac = `unit ${macs++}`;
  Object.assign(unit, { mask: 0x25, detectors: [false, false], switched: 0, refuses: false });
  unit.isCaptured = false;
});

test("a port's detector runs alone, and the function rests when none is watched", () => {
  const entry = found();
  // Raising the function turns both detectors on, so port 1 has to be switched off again to get
  // [true, false].
  expect(features.set(entry, "microburst", 0, true)).toEqual({ microburst: [true, false] });
  expect([unit.mask, unit.detectors]).toEqual([0x27, [true, false]]);

  features.set(entry, "microburst", 1, true);
  features.set(entry, "microburst", 0, false);
  expect([unit.mask, unit.detectors]).toEqual([0x27, [false, true]]);

  // Lowering the bit is a mask write too, after which the fake has both detectors on; hence the
  // mask and the remembered state are compared here, not the flags.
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
  // With bit 0x01 set again, `quiet` has to write the mask, 0x27 to 0x26. That turns both on, and
  // port 1 goes off by the remembered choice.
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
  // Port 0 alone differs from the choice, so one switch is enough and port 1 is not touched.
  expect(features.reconcile(entry, status(true, true))).toEqual(status(false, true));
  expect([unit.detectors, unit.switched]).toEqual([[false, true], 1]);
  expect(features.reconcile(entry, [null, status(true)[0]])[0]).toBe(null);
  expect(entry.features).toEqual({ microburst: [false, true] });

  unit.detectors = [true, true];
  // Both are on before this write, so port 0 goes off because of the choice, not because it was
  // found off.
  features.setFunctions(entry, 0x10);
  expect(unit.detectors).toEqual([false, true]);
});

test("a click on one port leaves alone what is recorded of the other, and what a script watches", () => {
  const clickA = () => features.set(found(), "microburst", 0, true);
  // a capture's start turned both on, and nobody had chosen
  unit.detectors = [true, true];
  unit.isCaptured = true;
  expect(clickA()).toEqual({ microburst: [true, true] });

  mac = "watched by a script";
  // The mask stays at 0x27 from the first click, so the next clicks write no new mask.
  Object.assign(unit, { detectors: [false, true], isCaptured: false });
  noteDetector(mac, 1, true);
  expect(clickA()).toEqual({ microburst: [true, true] });
  // the click is the newest choice now
  expect(notedDetector(mac, 1)).toBe(null);

  mac = "without power since the script";
  Object.assign(unit, { detectors: [false, false] });
  noteDetector(mac, 1, true);
  // The note says on but the unit reads off, and the reading wins: its false is an answer, which
  // `??` does not replace with the known state.
  expect(clickA()).toEqual({ microburst: [true, false] });
});

test("what a script sets after a click is the newest choice, and none where nobody clicked", () => {
  const entry = found();
  noteDetector(mac, 1, true);
  // Without a click to renew, `quiet` drops the script's note and keeps what it found.
  expect(features.quiet(entry)).toEqual({ microburst: [false, false] });
  expect(features.reconcile(entry, status(false, false))).toEqual(status(false, false));
  // but what it sets from now on is shown
  expect(features.stateOf(entry)).toEqual({ microburst: [false, false] });
  noteDetector(mac, 1, true);
  expect(features.stateOf(entry)).toEqual({ microburst: [false, true] });

  features.set(entry, "microburst", 0, true);
  unit.detectors = [true, true];
  noteDetector(mac, 1, true);
  expect(features.reconcile(entry, status(true, true))).toEqual(status(true, true));
  expect(features.stateOf(entry)).toEqual({ microburst: [true, true] });
  // The two notes now override the clicked choice of [true, false] port by port, giving [false,
  // true].
  noteDetector(mac, 0, false);
  expect(features.reconcile(entry, status(true, true))).toEqual(status(false, true));
  expect(features.set(entry, "microburst", 1, false)).toEqual({ microburst: [false, false] });
});

test("a choice that the unit refuses is none, and the status tells what it does", () => {
  const entry = found();
  unit.refuses = true;
  // The mask goes to 0x27 for the attempt and back to 0x25, since no detector is wanted after the
  // refusal.
  expect(features.set(entry, "microburst", 0, true)).toBe(false);
  expect([unit.mask, features.stateOf(entry)]).toEqual([0x25, { microburst: [false, false] }]);

  unit.refuses = false;
  features.set(entry, "microburst", 0, true);
  unit.refuses = true;
  expect(features.set(entry, "microburst", 0, false)).toBe(false);
  // The choice is still [true, false], but switching port 0 on is refused, so its status stays
  // off.
  expect(features.reconcile(entry, status(false, false))).toEqual(status(false, false));
});

test("what ran for a killed capture's records is off again, but for what was chosen since", () => {
  const entry = found();
  features.lend(entry, [0, 1]);
  unit.detectors = [true, true];
  noteDetector(mac, 0, true);
  // Both ports are lent and on; the script's note makes port 0 count as chosen, while port 1 is
  // reported off although it still runs until `rest`.
  expect(features.quiet(entry)).toEqual({ microburst: [true, false] });
  features.rest(entry);
  expect(unit.detectors).toEqual([true, false]);

  features.lend(entry, [1]);
  // Choosing a lent port takes it off the lent list, so a later `rest` leaves it running.
  features.set(entry, "microburst", 1, true);
  expect(features.lentPorts(entry)).toEqual([]);
});
