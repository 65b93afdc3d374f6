/*
 * Checks how the simulated units keep their settings: a live copy counts at once, and a saved copy
 * is what a restart brings back. The tests change settings through capture or simSet, restart or
 * replug a unit, and read them again by the handle it has afterwards. Further tests cover old
 * firmware, inline mode and the traffic mode. The units are plugged in once, so what a test sets
 * on one can carry over to the next.
 */
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet, simUnplug } from "./library.ts";
import { handleOf, restarted } from "./testing.ts";

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

/**
 * With every byte 0x11, a VLAN id of 0x1111 cut to twelve bits is 0x0111, which reads back as the
 * bytes 11 01, low byte first.
 */
const fieldRecord = Buffer.alloc(64, 0x11);

/** Everything that has a live and a saved copy, in one record. */
function settings(handle: number) {
  // The saved list follows the order of the first five live entries, so the first five of one
  // expected list serve for it too. The antenna delay and the speed mode are read live only.
  const live = capture.featuresGet(handle);
  const saved = capture.savedFeaturesGet(handle);
  return {
    live: [
      live?.SlicingLength,
      live?.SyncTimestamps,
      capture.typeFilterGet(handle),
      capture.dpiGet(handle)?.mask,
      capture.fieldFilterGet(handle)?.enabled,
      capture.antennaDelay(handle),
      capture.speedMode10G(handle, 0),
    ],
    saved: [
      saved?.SlicingLength,
      saved?.SyncTimestamps,
      capture.savedTypeFilterGet(handle),
      capture.savedDpiGet(handle)?.mask,
      capture.savedFieldFilterGet(handle)?.enabled,
    ],
  };
}

test("settings count at once, and outlive a restart only when they were saved", async () => {
  const before = handleOf("tap");
  const features = capture.featuresGet(before);
  if (!features) throw new Error("no features");
  const everything = 0xffff_ffff_ffff_ffffn;
  // Both lists follow the order in settings and differ in each place, so a setting that was not
  // applied or not restored shows up.
  const defaults = [128, 0, everything, 0, false, 0, false];
  const changed = [300, 1, 5n, 0xff, true, 50, true];

  // Spreads the features read at the start, so that only the slicing length and the timestamps
  // differ from them.
  const change = (handle: number) => {
    capture.featuresSet(handle, { ...features, SlicingLength: 300, SyncTimestamps: 1 });
    capture.typeFilterSet(handle, 5n);
    capture.dpiSet(handle, Buffer.from("pattern!"), 0xff, true);
    capture.fieldFilterSet(handle, fieldRecord, true);
    capture.setAntennaDelay(handle, 50);
    capture.setSpeedMode10G(handle, 0, true);
  };
  change(before);
  // The live copy has changed while the saved one still holds the defaults.
  expect(settings(before)).toEqual({ live: changed, saved: defaults.slice(0, 5) });
  // The hardware has twelve bits for a VLAN id and its mask.
  expect(capture.fieldFilterGet(before)?.rec.subarray(56, 60).toString("hex")).toBe("11011101");

  // A restart ends the old handle's use here, so each step goes on with the one that restarted
  // returns.
  const unsaved = await restarted("tap");
  expect(settings(unsaved).live).toEqual(defaults);
  change(unsaved);
  const { featuresSave, typeFilterSave, dpiSave, fieldFilterSave } = capture;
  for (const save of [featuresSave, typeFilterSave, dpiSave, fieldFilterSave]) {
    expect(save(unsaved), save.name).toBe(true);
  }
  // The antenna delay and the speed mode have no save call of their own here, yet they too come
  // back after the four saves.
  const saved = await restarted("tap");
  expect(settings(saved)).toEqual({ live: changed, saved: changed.slice(0, 5) });

  // An erased settings range starts the unit on its defaults.
  for (const offset of [0x00, 0x20, 0x40, 0x60]) {
    // Three blocks of 32 bytes and one of 28 make 124, so the writes end at 0x7b and leave the
    // last four bytes of the 128 alone.
    const length = offset === 0x60 ? 28 : 32;
    capture.tunnelWrite(saved, Buffer.from([0xf5, 0x5a, offset]), Buffer.alloc(length, 0xff));
  }
  const erased = await restarted("tap");
  expect(settings(erased)).toEqual({ live: defaults, saved: defaults.slice(0, 5) });
});

test("a live setting that is ordered while the unit is unplugged counts at its next boot", async () => {
  simUnplug("tap");
  simSet("tap", "live.Slicing", 1);
  simSet("tap", "live.SyncTimestamps", 1);
  simPlug("tap");
  // KeepCRC32Field was not ordered; it shows that the orders were added to the features the unit
  // boots with.
  const plugged = capture.featuresGet(handleOf("tap"));
  expect(plugged).toMatchObject({ Slicing: 1, SyncTimestamps: 1, KeepCRC32Field: 1 });
  // The orders counted for one boot and were not saved, so the next restart drops them.
  const again = await restarted("tap");
  expect(capture.featuresGet(again)).toMatchObject({ Slicing: 0, SyncTimestamps: 0 });
});

test("saved copies cannot be read from old firmware", () => {
  // This version stays on the unit until the traffic mode test sets another.
  simSet("loop", "fw", "0.2.5.4");
  const loop = handleOf("loop");
  expect([capture.savedFeaturesGet(loop), capture.savedTypeFilterGet(loop)]).toEqual([null, null]);
  expect(capture.featuresGet(loop)).not.toBeNull();
});

test("inline mode takes both links down and the cages back to 10 Gb/s", async () => {
  const gen = handleOf("gen");
  const up = () => capture.linkStatus(gen)?.sfp?.every((port) => port.linkUp) ?? false;
  // Starts from links that are up, so that the loss below comes from the change of mode.
  await until(up);
  // A patch cable between a unit's own ports would be a ring.
  simSet("loop", "live.Loopback", 1);
  simSet("gen", "live.InlineMode", 1);
  expect(up()).toBe(false);
  expect(capture.linkStatus(gen)?.sfp?.map((port) => port.mode)).toEqual([0, 0]);
  // The links of gen return by themselves, while those of loop stay down under its loopback.
  await until(up);
  expect(capture.linkStatus(handleOf("loop"))?.sfp?.some((port) => port.linkUp)).toBe(false);
});

test("the traffic mode follows the bitstream's role, or sets the engines", () => {
  const [tap, gen, loop] = [handleOf("tap"), handleOf("gen"), handleOf("loop")];
  simSet("loop", "fw", "0.2.5.17");
  expect([capture.trafficMode(tap)?.mode, capture.trafficMode(gen)?.mode]).toEqual([0, 2]);
  // The unit whose mode comes from its bitstream refuses a change, while loop takes it.
  expect(capture.setTrafficMode(tap, 2, 3)).toBe(false);
  expect(capture.setTrafficMode(loop, 2, 3)).toBe(true);
  // The mask that is read back is 0x04, not the 3 that was passed in.
  expect(capture.trafficMode(loop)).toEqual({ mode: 2, mask: 0x04 });
  expect(capture.setTrafficMode(loop, 0, 0)).toBe(true);
  expect(capture.trafficMode(loop)).toEqual({ mode: 0, mask: 0 });
});
