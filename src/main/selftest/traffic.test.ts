/*
 * Runs traffic tests from start to end on simulated units and compares what the last one reports
 * with a fixed result and list of faults. Each case has a unit of its own, with its fault set
 * before anything starts, so the cases can run at the same time without disturbing one another. A
 * further unit plays the computer that is too slow, where the tests have to be skipped and not
 * failed. The units have to be found before the first run begins.
 */
import { beforeAll, expect, it } from "vitest";
import { simSet, useScenario } from "../../../sim/control.ts";
import { until } from "../../../test/until.ts";
import * as capture from "../capture.ts";
import { faultsOf, runOn } from "./testing.ts";

/**
 * The key in CASES doubles as the name of the simulated unit, so it has to be unique and must not
 * be the one in LATE.
 */
interface Case {
  /** What is wrong with the unit. */
  readonly keys?: Record<string, string | number>;
  /**
   * Names of tests, separated by commas and split before the run.
   */
  readonly only: string;
  /** What the last test comes to, and what it finds. */
  readonly result: string;
  /**
   * Each is the name of a failed check, a colon and its detail, in the order in which the checks
   * were made. An empty list means that the run has to pass.
   */
  readonly faults: readonly string[];
}

/**
 * Two cases build on this name: "one-interface" appends the opposite direction, because the second
 * direction can only be compared once the first has left its interface number.
 */
const AB = "traffic-ab@10G";
const ALL_CAME = "20,000/20,000 valid packets, none lost";

/** By the name of a unit of its own: they run side by side, those that take long first. */
const CASES: Readonly<Record<string, Case>> = {
  stalling: {
    keys: { "gen.stall": 1000 },
    only: "maxframe",
    result: "not even 1518 bytes",
    faults: [
      "carries a 1518 byte frame: the transmit path stalled after 0 of 50",
      "the Ethernet maximum of 1518 bytes is carried: not even 1518",
    ],
  },
  sagging: {
    keys: { sag: "0.88@900" },
    only: "bandwidth",
    result: "500 Mb/s (63 MB/s) with nothing lost",
    faults: [
      "the rails held up: VCCINT fell to 0.880 V at 1000 Mb/s - the climb stopped there",
      "the unit captures cleanly at the rate this model does: 500 Mb/s, expected at least 1000",
    ],
  },
  dark: {
    keys: { sag: "0.85@400" },
    only: "bandwidth",
    result: "no clean rate found",
    faults: [
      "the rails held up: VCCINT fell to 0.850 V at 500 Mb/s - the climb stopped there",
      "the unit captures cleanly at the rate this model does: no step was clean",
    ],
  },
  sound: {
    only: "frames-jumbo-mixed",
    result: "19,998/19,998 valid packets, none lost",
    faults: [],
  },
  lossy: {
    keys: { "cap.lose": 12345 },
    only: AB,
    result: "19,999/20,000 valid packets, 1 lost",
    faults: [
      "every block is well formed: packet 12345: 1 frame(s) missing before it (expected template 0, got 1)",
      "every frame arrived: 19999 captured, 0 displaced by stale blocks, of 20000",
      "no frame was lost inside the cycle: 1 frames missing or altered",
      "every packet matches the frame that was sent: 19998 of 19999 matched byte for byte",
    ],
  },
  miswritten: {
    keys: { "cap.fcs": 100 },
    only: AB,
    result: ALL_CAME,
    faults: ["every kept FCS is correct: 1 bad"],
  },
  stale: {
    keys: { "cap.stale": 1 },
    only: AB,
    result: ALL_CAME,
    faults: ["the capture starts clean: 1 block(s) left over from the capture before it"],
  },
  "one-interface": {
    keys: { "cap.oneiface": 1 },
    only: `${AB},traffic-ba@10G`,
    result: ALL_CAME,
    faults: [
      "the two directions arrive on different interfaces: both directions reported interface 2",
    ],
  },
};

/**
 * It has no entry in CASES, so the setup gives it the cable and no other keys.
 */
const LATE = "late";

// Every unit's port a is wired to its own port b, which is the loop that the traffic needs. The
// keys of a case are spread after the wire and could replace it.
beforeAll(async () => {
  const names = [...Object.keys(CASES), LATE];
  useScenario({
    unplug: ["tap", "gen", "cu", "spe"],
    add: Object.fromEntries(names.map((name) => [name, "loop"])),
    units: Object.fromEntries(
      names.map((name) => [name, { "wire.a": `${name}.b`, ...CASES[name]?.keys }]),
    ),
  });
  simSet(LATE, "cap.ceiling", 300);
  // The comparison is exact: eight cases and the late unit make 9 names, so the tests wait until
  // 10 ids are there.
  await until(() => capture.deviceIds().length === names.length + 1);
});

it.concurrent.each(Object.entries(CASES))(
  "%s",
  async (name, { only, result, faults }) => {
    const { tests, done } = await runOn(name, { only: only.split(",") });
    const last = tests.at(-1);
    // If no test ran, last is undefined and the comparison fails with a readable difference
    // instead of a thrown error.
    expect(last && { result: last.result, faults: faultsOf(last) }).toEqual({ result, faults });
    // Failures are counted by test, not by fault: the lossy unit has four faults and still a count
    // of 1.
    expect(done).toMatchObject({ fail: faults.length ? 1 : 0, restoredTo: "10 Gb/s" });
  },
  60_000,
);

// The driver's drop counter is raised every half second for as long as the run takes, so that both
// tests see it move between their start and their end.
it.concurrent("the unit is not blamed for what the computer came too late for", async () => {
  // What goes missing is the driver's loss, as far as its counter tells.
  const dropping = setInterval(() => simSet(LATE, "softdrop", "+1000000"), 500);
  const { tests, log } = await runOn(LATE, { only: ["armed-late", "bandwidth"] });
  clearInterval(dropping);
  const late = { state: "skip", skipped: "this computer did not keep up" };
  expect(tests).toMatchObject([late, late]);
  // The bandwidth test did measure before it gave up: the note of its first try is kept although
  // the test is skipped.
  expect(tests[1]?.notes).toHaveProperty("500 Mb/s, first try");
  expect(log).toEqual([]);
}, 60_000);
