/*
 * Runs self tests on simulated units and checks that each unit gets back the settings it had
 * before. A test typically obstructs its unit, keeps a snapshot, starts a run that ends in its own
 * way (normally, stopped, broken off, refused) and compares a fresh snapshot with the first. The
 * message callback of `runOn` is the hook for interfering at a known phase. The tests run
 * concurrently and share one scenario, so each keeps to a unit of its own.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeAll, describe, expect, it } from "vitest";
import { simFail, simGet, simUnplug, useScenario } from "../../../sim/control.ts";
import { captureToDisk } from "../../../sim/diskcapture.ts";
import { handleOf } from "../../../sim/testing.ts";
import { until } from "../../../test/until.ts";
import { unitLock } from "../../core/basics/unitlock.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { BOTH } from "../../core/shared/ports.ts";
import { EQUALISERS_HELD, GAINS, RECEIVERS } from "../../core/shared/scanregisters.ts";
import type { SelfTestMessage } from "../../core/shared/selftest.ts";
import { cutNotes } from "../../core/tunnel/cut.ts";
import * as capture from "../capture.ts";
import * as selftest from "../selftest.ts";
import { faultsOf, runOn } from "./testing.ts";

/**
 * One unit for each test below that needs a plain loop. A new test needs a new name here, since
 * two tests on one unit would overwrite each other's settings and meet each other's lock.
 */
const UNITS = [
  ...["whole", "stopped", "broken", "stubborn", "tested", "busy", "pulled", "asked"],
  "terminating",
];
/** The only one whose firmware starts its generator on the second. */
const ALIGNED = "aligned";

// The units named under `unplug` are taken away, so that the count below is exact. Each added unit
// has its port A wired to its own port B, which is the patch cable that the loopback test looks
// for.
beforeAll(async () => {
  useScenario({
    unplug: ["tap", "gen", "loop", "cu", "spe"],
    add: { ...Object.fromEntries(UNITS.map((name) => [name, "loop"])), [ALIGNED]: "gen" },
    units: Object.fromEntries([...UNITS, ALIGNED].map((name) => [name, { "wire.a": `${name}.b` }])),
  });
  // Units turn up some time after the scenario is set. Without this wait, the first tests could
  // ask for a handle that does not exist yet.
  await until(() => capture.deviceIds().length === UNITS.length + 1);
});

/**
 * Two bits, which is why the run reports "2 packet types" once they are missing from the mask.
 */
const TCP_AND_UDP = 0x180n;
const PROFILE = {
  mode: 1,
  stepEighths: 8,
  jitterWords: 3,
  minWords: 10,
  maxWords: 20,
  rateDomain: 0,
  frameBytes: 64,
  oscillate: 0,
  oscLoWords: 0,
  oscHiWords: 0,
  jitterRunLo: 1,
  jitterRunHi: 2,
};

const TUNNEL = {
  enabled: true,
  dropOthers: true,
  keepArp: false,
  innerIsIp: false,
  offset: 50,
  rules: [{ offset: 23, value: 0x11 }],
};

/** By then the frames flow. */
const SENDING_MS = 5000;

/**
 * Reads everything back from the unit rather than remembering what was written, so two snapshots
 * can be compared whole. A setting that is not listed here can get lost without these tests
 * noticing. The receivers' registers are left out on purpose of the comparison, as a run does not
 * put those back to what they were.
 */
const settingsOf = (id: number) => ({
  features: capture.featuresGet(id),
  speeds: [0, 1].map((port) => capture.speedMode10G(id, port)),
  raw: capture.rawFrameGet(id),
  types: capture.typeFilterGet(id),
  fields: capture.fieldFilterGet(id),
  pattern: capture.dpiGet(id),
  profile: capture.pktgenProfileGet(id),
  endpoint: capture.tunnelEndpointGet(id, 0)?.ip,
  tunnel: capture.tunnelCutGet(id, 1)?.dropOthers,
  detectors: [0, 1].map((port) => capture.microburstStatus(id, port, false)?.enabled),
});

/** Everything that would falsify a run, as a user sets it on any day. */
function obstruct(id: number): ReturnType<typeof settingsOf> {
  const features = capture.featuresGet(id);
  if (!features) throw new Error("no features");
  // The other features are spread in first because the call takes a whole set, not a change to it.
  capture.featuresSet(id, {
    ...features,
    InlineMode: 1,
    DisablePortB: 1,
    Slicing: 1,
    SlicingLength: 100,
  });
  // Port A goes to 1 Gb/s while B stays at 10, so the ports can't see each other until the run
  // brings both to one speed.
  capture.setSpeedMode10G(id, 0, true);
  capture.rawFrameSet(id, true);
  // All 64 bits set except the two, so everything but TCP and UDP is captured.
  capture.typeFilterSet(id, 0xffff_ffff_ffff_ffffn ^ TCP_AND_UDP);
  capture.fieldFilterSet(id, Uint8Array.of(1, 2, 3), true);
  capture.dpiSet(id, Uint8Array.of(4, 5, 6), 7, true);
  capture.pktgenProfileSet(id, PROFILE);
  capture.tunnelEndpointSet(id, 0, true, [10, 0, 0, 5], 0);
  capture.tunnelCutSet(id, 1, TUNNEL);
  // This write and the next imitate an eye scan that was cut short. They are leftovers rather than
  // settings: the run clears them and does not bring them back.
  capture.fpgaWrite(id, RECEIVERS, Uint8Array.of(EQUALISERS_HELD));
  capture.gtDrp(id, 1, GAINS[0], true, 0x1060);
  return settingsOf(id);
}

/**
 * In the order in which the run clears them, which the comparisons rely on: tunnels are opened
 * before the rest is neutralised. Port A's changed speed has no line, although it is restored too.
 */
const SET_ASIDE = [
  "port B was letting one tunnel through",
  "the receivers' equalisers were held - an eye scan that did not finish",
  "port B was not being captured",
  "slicing was on at 100 bytes",
  "frames were being captured with their preamble",
  "2 packet types were not being captured",
  "a field filter was set",
  "a pattern filter was set",
  "the generator was carrying a traffic profile",
  "port A was answering for 10.0.0.5",
];

describe.concurrent("a unit has its settings back", () => {
  it("when the run has ended", async () => {
    const id = handleOf("whole");
    const before = obstruct(id);
    const { tests, log, done } = await runOn("whole", { only: ["loopback", "traffic-ab@10G"] });
    expect(tests.map(faultsOf)).toEqual([[], []]);
    // The list is emptied into the notes of the first test that runs, so the second one must not
    // carry it again.
    expect(tests[0]?.notes["set aside for the run"]).toBe(SET_ASIDE.join("; "));
    expect(tests[1]?.notes).not.toHaveProperty("set aside for the run");
    expect(log).toEqual(SET_ASIDE.map((line) => `set aside for the run: ${line}`));
    expect(done).toMatchObject({ pass: 2, cancelled: false });
    expect(settingsOf(id)).toEqual(before);
    // Neither register is part of the snapshot. Both are expected in their cleared state, the gain
    // at 0x10f0 instead of the 0x1060 written by `obstruct`.
    expect(capture.fpgaRead(id, RECEIVERS, 1)?.[0]).toBe(0);
    expect(capture.gtDrp(id, 1, GAINS[0], false, 0)?.data).toBe(0x10f0);
  });

  it("also when each second would have started its generator anew", async () => {
    const id = handleOf(ALIGNED);
    // A generator tied to the second would start again in the middle of a test and spoil its
    // counts. The run has to switch this off and afterwards bring it back with the same lead of
    // 120 ns.
    capture.pktgenPpsSet(id, true, 120);
    const { tests } = await runOn(ALIGNED, { only: ["loopback", "traffic-ab@10G"] });
    expect(tests.map(faultsOf)).toEqual([[], []]);
    expect(capture.pktgenPps(id)).toMatchObject({ enabled: true, leadNs: 120 });
  });

  it("when the run was stopped while frames flow", async () => {
    const id = handleOf("stopped");
    const before = obstruct(id);
    const again: unknown[] = [];
    const { tests, done } = await runOn("stopped", { only: ["armed-late"] }, ({ phase }) => {
      if (phase !== "test") return;
      setTimeout(async () => {
        // The second run must be refused while the first is still going, so it is awaited before
        // the stop. Its refusal is turned into text, because a rejection inside a timer callback
        // would be caught by nobody.
        again.push(await runOn("stopped", {}).catch(messageOf));
        again.push(selftest.stop(id));
      }, SENDING_MS);
    });
    expect(again).toEqual(["a self test is already running on this unit", true]);
    // A cancelled test throws past the point where its result is sent, so it appears in no count
    // either: pass and fail both stay 0.
    expect(tests).toEqual([]);
    expect(done).toMatchObject({
      pass: 0,
      fail: 0,
      cancelled: true,
      restoredTo: "A 1 Gb/s, B 10 Gb/s",
    });
    // Restoring settings is not enough here. The generator was sending when the stop came and must
    // be silent afterwards, with its count still low.
    const sender = capture.pktgenStatus(id);
    expect(sender?.running).toBe(false);
    expect(sender?.sent).toBeLessThan(400_000);
    expect(settingsOf(id)).toEqual(before);
  });

  it("when whoever follows the run breaks it off", async () => {
    const before = obstruct(handleOf("broken"));
    const run = runOn("broken", { only: ["loopback"] }, ({ phase }) => {
      // The error is thrown out of the callback into the run itself. It is not a cancellation, so
      // the run passes it on, but not before the settings are restored.
      if (phase === "test") throw new Error("the pipe is closed");
    });
    await expect(run).rejects.toThrow("the pipe is closed");
    expect(settingsOf(handleOf("broken"))).toEqual(before);
  });

  it("or is missed at once when it was pulled out", async () => {
    let pulledAt = 0;
    const run = runOn("pulled", { only: ["armed-late"] }, ({ phase }) => {
      if (phase !== "test") return;
      setTimeout(() => {
        pulledAt = performance.now();
        simUnplug("pulled");
      }, SENDING_MS);
    });
    // The settings are not compared, since there is no unit left to read. What counts is that the
    // run rejects, and within 15 s of the unplugging instead of waiting out its test.
    await expect(run).rejects.toThrow("the device went away");
    expect(performance.now() - pulledAt).toBeLessThan(15_000);
  });

  it("as far as it takes them", async () => {
    const id = handleOf("stubborn");
    const before = obstruct(id);
    const { log, done } = await runOn("stubborn", { only: ["loopback"] }, ({ phase }) => {
      // Set up once a test is running, when the mask has already been opened. The refusal
      // therefore hits the write that would restore it.
      if (phase === "test") simFail("stubborn", "SetPacketsTypeFilterMask", -1, -1);
    });
    expect(done?.isRestored).toBe(false);
    expect(log.at(-1)).toBe("could not restore packet type filter: the device refused it");
    // One refused setting must not hold up the others. The packet types stay at the full mask that
    // the run had put there, and everything else is back.
    expect(settingsOf(id)).toEqual({ ...before, types: 0xffff_ffff_ffff_ffffn });
  });

  it("but no tunnel's cut whose service has ended meanwhile", async () => {
    const id = handleOf("terminating");
    const mac = simGet("terminating", "mac");
    for (const port of BOTH) {
      // A note under the unit's address marks the cut as belonging to a service that is still
      // there. Both ports get one, so that removing one of them later shows the difference.
      cutNotes[port].leave(mac, {});
      capture.tunnelCutSet(id, port, TUNNEL);
    }
    capture.typeFilterSet(id, TCP_AND_UDP);
    const { done } = await runOn("terminating", { only: ["loopback"] }, ({ phase }) => {
      // The unit is still tested when it has everything else back.
      const isBack = () => capture.typeFilterGet(id) === TCP_AND_UDP;
      // The filter's return signals that restoring has begun. Port A's note is removed at that
      // moment, which works because the tunnel cuts are given back later than the packet types.
      // Port A then stays open, and port B, whose note remains, is cut again.
      if (phase === "test") void until(isBack).then(() => cutNotes[0].remove(mac));
    });
    expect(done).toMatchObject({ pass: 1, isRestored: true });
    const isCut = BOTH.map((port) => capture.tunnelCutGet(id, port)?.dropOthers);
    expect(isCut).toEqual([false, true]);
  });

  it("for none was touched by a test that only asks, or that it lacks", async () => {
    const id = handleOf("asked");
    obstruct(id);
    // The unit is sending frames of its own before the run. A test that only asks must leave them
    // flowing, so the state below includes the generator and the lock.
    capture.pktgenLoad(id, [{ data: new Uint8Array(60) }], true);
    capture.pktgenStart(id, 1000, 0);
    const state = () => ({
      ...settingsOf(id),
      sends: capture.pktgenStatus(id)?.running,
      isTaken: unitLock("selftest").heldElsewhere(simGet("asked", "mac")),
    });
    const before = state();
    expect(before).toMatchObject({ features: { InlineMode: 1 }, sends: true, isTaken: false });

    const messages: SelfTestMessage[] = [];
    // "link" is no id, as the real ones carry a speed, and this unit has no timing board. With
    // nothing left to run, the run is refused before it sends its first message.
    const run = runOn("asked", { only: ["gps", "link"] }, (message) => messages.push(message));
    await expect(run).rejects.toThrow('this unit has no test "gps" or "link"');
    expect(messages).toEqual([]);
    // The state is compared at every message, so a setting changed and put back during the run
    // fails as well. A failed expectation throws into the run, which then rejects.
    const { log, done } = await runOn("asked", { only: ["gps", "identity"] }, () =>
      expect(state()).toEqual(before),
    );
    expect(log).toEqual(['this unit has no test "gps"']);
    // The missing "gps" shows up in the log alone and is not counted as skipped.
    expect(done).toMatchObject({ pass: 1, fail: 0, skip: 0 });
    expect(state()).toEqual(before);
  });

  it("for none was touched while another program tests it", async () => {
    const before = obstruct(handleOf("tested"));
    // A lock object of its own under the same name plays the other program. It must be taken
    // before the run starts, and even "identity", which only asks, is refused while it is held.
    const other = unitLock("selftest");
    other.take(simGet("tested", "mac"));
    const run = runOn("tested", { only: ["identity"] });
    await expect(run).rejects.toThrow("a self test is already running on this unit");
    expect(settingsOf(handleOf("tested"))).toEqual(before);
    other.release(simGet("tested", "mac"));
    // The same request goes through once the lock is released, so it was the lock that stood in
    // the way.
    expect((await runOn("tested", { only: ["identity"] })).done).toMatchObject({ pass: 1 });
  });

  it("for none was touched while it captures to disk", async () => {
    obstruct(handleOf("busy"));
    const folder = mkdtempSync(join(tmpdir(), "kelvane-self-"));
    const config = { seconds: 1, size: 0, files: 1, ring: false, raw: false, microburst: false };
    const capturing = captureToDisk(simGet("busy", "mac"), folder, config);
    await until(() => capture.captureState(handleOf("busy"))?.kind === "disk");
    // Read only when the capture is under way, so that whatever starting it changes is not put
    // down to the self test.
    const before = settingsOf(handleOf("busy"));
    const messages: SelfTestMessage[] = [];
    const run = runOn("busy", {}, (message) => messages.push(message));
    await expect(run).rejects.toThrow("this Kelvane is capturing to disk");
    expect(messages).toEqual([]);
    expect(settingsOf(handleOf("busy"))).toEqual(before);
    // The capture still writes into the folder, so it has to end before the folder is deleted.
    await capturing;
    rmSync(folder, { recursive: true });
  });
});
