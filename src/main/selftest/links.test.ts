/*
 * Runs self tests against simulated units, each wired or spoiled in its own way, and compares what
 * the last test came to and the faults of the whole run with what the case expects. The setup adds
 * one unit per case, waits until all are found and only then spoils them. The cases can run side
 * by side because each has a unit to itself. The closing test calls quietWire directly, on a unit
 * outside the table, to see circling frames cleared.
 */
import { beforeAll, expect, it } from "vitest";
import { simFail, simSet, useScenario } from "../../../sim/control.ts";
import { playFrames } from "../../../sim/framefiles.ts";
import { handleOf } from "../../../sim/testing.ts";
import { until } from "../../../test/until.ts";
import { ddHandleOf } from "../../core/memcapture.ts";
import * as capture from "../capture.ts";
import { memoryCapture } from "../devicehost/capturecalls.ts";
import { SelfTest } from "./engine.ts";
import { quietWire } from "./phygenerator.ts";
import { waitLink } from "./speed.ts";
import { entryOf, faultsOf, runOn } from "./testing.ts";
import { TestRun } from "./testrun.ts";

interface Case {
  readonly like: "loop" | "cu" | "tap";
  /**
   * Settings for the simulated unit. They are laid over the default cable, so a "wire.a" given
   * here replaces it.
   */
  readonly keys?: Record<string, string | number>;
  /** What is wrong with the unit beside. */
  readonly spoil?: (name: string) => void;
  /**
   * Ids of the tests to run, parted by commas. The last one that is run supplies the result.
   */
  readonly only: string;
  /** As this test begins, the link goes down for good. */
  readonly downAt?: string;
  /** What the last test comes to, or why it did not run. */
  readonly result: string;
  /**
   * From all tests of the run in order, not just the last, so a fault that is reported twice fails
   * the case.
   */
  readonly faults: readonly string[];
}

/**
 * What missCable reports when port A was the sender. It is expected once per run: missCable clears
 * the loopback and crossed flags, and the tests after it are skipped on account of them.
 */
const MISSING =
  "nothing sent from port A reached port B: the self test needs a patch cable between port A and port B";

/**
 * Turns Inline mode on and leaves the other features as they were read. If they cannot be read,
 * nothing is set.
 */
function joinPorts(name: string): void {
  const features = capture.featuresGet(handleOf(name));
  if (features) capture.featuresSet(handleOf(name), { ...features, InlineMode: 1 });
}

/** By the name of a unit of its own. */
const CASES: Readonly<Record<string, Case>> = {
  sound: {
    like: "cu",
    only: "loopback,link@100M,link-forced@10M,phy-traffic@100M,phy-capture",
    result: expect.stringMatching(/^3 captures, worst \d+ Mb\/s$/),
    faults: [],
  },
  uncabled: {
    like: "loop",
    keys: { "wire.a": "none" },
    only: "loopback",
    result: "no cable between the ports",
    faults: ["both ports are up: the self test needs a patch cable between port A and port B"],
  },
  "uncabled-tap": {
    like: "tap",
    keys: { "wire.a": "none" },
    only: "link@10G,traffic",
    result: "the capture firmware has no packet generator",
    faults: [
      "both ports link at 10 Gb/s: the self test needs a patch cable between port A and port B",
    ],
  },
  cut: {
    like: "loop",
    only: "traffic-ab@10G,top-speed",
    downAt: "top-speed",
    result: "the unit is at A 10 Gb/s, B 10 Gb/s",
    faults: ["both ports link at 10 Gb/s: the link did not come back within 12 s"],
  },
  // Both ports are up, and frames come in: they lead into somebody's network.
  networked: {
    like: "loop",
    keys: { "wire.a": "out", "wire.b": "out", "traffic.b": "lab" },
    only: "traffic-ab@10G,link@1G,traffic-ab@1G",
    result: "no loopback between the ports",
    faults: [MISSING],
  },
  ...Object.fromEntries(
    ["maxframe", "bandwidth"].map((only) => [
      `far-${only}`,
      {
        like: "loop",
        keys: { "wire.a": "out", "wire.b": "out" },
        only,
        result: "no cable between the ports",
        faults: [MISSING],
      },
    ]),
  ),
  "networked-cu": {
    like: "cu",
    keys: { "wire.a": "out", "wire.b": "out" },
    // Both ports receive frames that the unit never sent. They must not pass for a patch cable:
    // tPhyTraffic counts the ports as joined only when a port gets at least a tenth of what the
    // line can carry.
    spoil(name) {
      const frames = [{ at: 0n, badFcs: false, bytes: Buffer.alloc(60) }];
      for (const port of [0, 1]) playFrames(name, port, frames, 10, 0);
    },
    only: "phy-traffic@1G,link-forced@10M,phy-traffic@10M",
    result: "no loopback between the ports",
    faults: [MISSING],
  },
  sending: {
    like: "cu",
    // Port A is already sending when the run begins. stopOthers has to find and stop that
    // generator, and the round must then come out without a fault. The expectation on the start
    // matters, because without a running generator the case would prove nothing.
    spoil(name) {
      const endless = { Continuous: 1, LengthBytes: 1518, DestinationNibble: 1, SourceNibble: 0 };
      const sound = { RandomPayload: 0, PayloadPattern: 0, LowRate: 0, BadFcs: 0 };
      expect(capture.pktGenStartEx(handleOf(name), 0, { ...endless, ...sound })).toBe(true);
    },
    only: "phy-traffic@1G",
    result: "both directions clean at 1000 Mb/s",
    faults: [],
  },
  idle: {
    like: "loop",
    // A generator that did not start says nothing about the wiring, so the missing cable must not
    // be reported as well.
    spoil: (name) => simFail(name, "PktGen10GStart", -1, 3),
    only: "traffic-ab@10G",
    result: "",
    faults: ["the generator would not start"],
  },
  hesitating: {
    like: "loop",
    // Inline mode is set before the calls are made to fail, since joinPorts needs to read and
    // write the features itself. The run is still expected to get the ports out of the mode and
    // find both up.
    spoil(name) {
      joinPorts(name);
      for (const call of ["GetDeviceFeatures", "SetDeviceFeatures"]) simFail(name, call, -1, 4);
    },
    only: "loopback",
    result: "both ports up",
    faults: [],
  },
  inline: {
    like: "loop",
    // Only the write is made to fail, so the mode stays on but can still be read, and portMode can
    // name it in the fault in place of the advice about the cable.
    spoil(name) {
      joinPorts(name);
      simFail(name, "SetDeviceFeatures", -1, -1);
    },
    only: "loopback",
    result: "Inline mode is on",
    faults: [
      "both ports are up: Inline mode is on: turn it off on the Ports page - the ports cannot see each other in it",
    ],
  },
  refusing: {
    like: "cu",
    // tLink goes on after the refusal and waits for the link all the same. It finds both ports up
    // at their old 1000 Mb/s, so the second fault names that speed and does not ask for a cable.
    spoil: (name) => simFail(name, "SetDevicePortsSpeed", -3, 1),
    only: "link@100M",
    result: "the link did not come back",
    faults: [
      "the PHY accepts the advertised speed: ",
      "both ports link at 100 Mb/s: the link reads A 1000, B 1000 - wanted 100",
    ],
  },
  searching: {
    like: "tap",
    keys: { gnss: "search" },
    only: "gps",
    result: expect.stringMatching(/^the receiver sees \d+ satellites but has no fix yet/),
    faults: [],
  },
  slow: {
    like: "tap",
    keys: { latency: 120 },
    only: "clock",
    result: expect.stringMatching(/^[+-][12]?\d{1,3} ppm against/),
    faults: [],
  },
};
/**
 * Kept out of the table so that no case runs on this unit while frames circle in it.
 */
const CIRCLING = "circling";

beforeAll(async () => {
  const add = Object.entries(CASES).map(([name, { like }]) => [name, like]);
  // Units other than taps get a cable from their port A to their own port B. The case's keys come
  // last in the spread, so "none" or "out" wins over that cable.
  const units = Object.entries(CASES).map(([name, { like, keys }]) => [
    name,
    like === "tap" ? keys : { "wire.a": `${name}.b`, ...keys },
  ]);
  useScenario({
    unplug: ["tap", "gen", "loop", "cu", "spe"],
    add: { ...Object.fromEntries(add), [CIRCLING]: "cu" },
    units: { ...Object.fromEntries(units), [CIRCLING]: { "wire.a": `${CIRCLING}.b` } },
  });
  // The extra one is the circling unit. Spoiling needs handles, so it has to wait until the units
  // are there.
  await until(() => capture.deviceIds().length === add.length + 1);
  for (const [name, { spoil }] of Object.entries(CASES)) spoil?.(name);
});

it.concurrent.each(Object.entries(CASES))(
  "%s",
  async (name, { only, downAt, result, faults }) => {
    // The link is cut as the named test is announced, so the tests before it still see a sound
    // cable.
    const { tests } = await runOn(name, { only: only.split(",") }, (message) => {
      if (message.phase === "test" && message.id === downAt) simSet(name, "link.a", "down");
    });
    const last = tests.at(-1);
    // A test that was skipped is judged by its reason, any other by its headline.
    expect(last?.skipped ?? last?.result).toEqual(result);
    expect(tests.flatMap(faultsOf)).toEqual(faults);
  },
  60_000,
);

it.concurrent("frames that go round between the ports are gone before a round", async () => {
  const entry = entryOf(CIRCLING);
  const log: unknown[] = [];
  // Built by hand because quietWire is called without a run around it; the log callback collects
  // the messages for the comparison below.
  const test = new SelfTest(entry, memoryCapture(entry), (message) => log.push(message), {});
  const r = new TestRun();
  await waitLink(test);
  // Set once the link is up, so that the frames are already going round when quietWire takes its
  // first reading.
  simSet(CIRCLING, "traffic.a", "circle");
  const advertised = capture.portsSpeed(test.id);
  expect(await quietWire(test, r, (await ddHandleOf(entry)) ?? -1)).toBe(true);
  // Exactly one message, with a rate from 80000 to 89999 frames a second. That is far above the
  // 100 at which quietWire drops the link.
  expect(log).toEqual([
    {
      phase: "log",
      line: expect.stringMatching(
        /^the wire is not idle: 8\d{4} frames\/s with nothing generating/,
      ),
    },
  ]);
  expect(r.checks).toMatchObject([{ name: "the wire is idle before the run", ok: true }]);
  // Dropping the link flips auto-negotiation on both ports, and quietWire has to put back what it
  // found.
  expect(capture.portsSpeed(test.id)).toEqual(advertised);
});
