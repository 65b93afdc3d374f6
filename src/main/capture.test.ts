/** Every wrapper against a simulated unit that can do what it asks and one that cannot. */

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { koffi } from "../core/basics/native.ts";
import type { DeviceFeatures, PhyGeneratorConfig, PortSpeed } from "../core/shared/unitrecords.ts";
import * as capture from "./capture.ts";

/** The handles of the simulated fleet: two 10 Gb/s units, the second as generator, and others. */
const TAP = 0;
const GEN = 1;
const LOOP = 2;
const COPPER = 3;
const PAIR = 4;
/**
 * No unit has this handle: the others run from 0 to 4 in the order that `deviceIds` has to answer
 * them. The tables use it where every real unit could do what is asked, or where the absence of a
 * unit is itself the case.
 */
const GONE = 99;

/**
 * Each run gets a folder of its own, which takes the disk capture's files. The removal is
 * recursive because the folder need not be empty by then.
 */
const folder = mkdtempSync(join(tmpdir(), "kelvane-capture-"));
afterAll(() => rmSync(folder, { recursive: true }));

// The simulation is set up before any test, straight through the library's own function and not
// through the wrappers under test. Each setting must answer 0, so a refused one fails here and not
// later as a puzzling result in some table row.
beforeAll(() => {
  const units = koffi().load(process.env.KELVANE_API_LIBRARY ?? "");
  const set = units.func("KelvaneSimSet", "int32", ["str", "str", "str"]);
  expect(set("*", "speed", "100")).toBe(0);
  // The list counts more units than it holds.
  expect(set("*", "list.extra", "3")).toBe(0);
  expect(set("cu", "opts", "0x23b8db7")).toBe(0);
  // The first unit hears the second, which restarts on the way.
  expect(set("gen", "restart", "350")).toBe(0);
  // Keeps the lines that go to the console during the calls out of the test output.
  vi.spyOn(console, "log").mockImplementation(() => {});
});

/**
 * Only names that the module exports are allowed as keys, so a renamed wrapper breaks the tables
 * at type check. The tables are `Partial`, though: a new wrapper without a row goes unnoticed.
 */
type Wrapper = keyof typeof capture;
/** The unit that can, the one that cannot, the other arguments. */
type Row = [can: number, cannot: number, ...args: unknown[]];

/**
 * 42 bytes of headers and content, then 18 zero bytes, make 60: the shortest Ethernet frame when
 * its four checksum bytes are not counted.
 */
const frame = Buffer.from(
  `ffffffffffff020000000001080045000020000000004011000a0a0000050a00000600070007000c0000${"00".repeat(18)}`,
  "hex",
);
const profile = {
  mode: 2,
  stepEighths: 8,
  jitterWords: 0,
  minWords: 1,
  maxWords: 100,
  rateDomain: 0,
  frameBytes: 84,
  oscillate: 1,
  oscLoWords: 0,
  oscHiWords: 0,
  jitterRunLo: 1,
  jitterRunHi: 1,
};
/**
 * `CaptureDirectory` is the temporary folder, so the cleanup at the end takes the files along.
 */
const diskCapture: capture.DiskCaptureConfig = {
  Loop: 0,
  StopIfCacheFull: 0,
  FileFormat: 0,
  MaximumFileSize: 0,
  MaximumCacheSize: 64 * 1024 * 1024,
  FilesNumber: 1,
  MaximumFileDuration: 0,
  FullFrame: 0,
  CaptureDirectory: folder,
  FilenamePattern: "capture.pcapng",
  AlignToClock: 0,
  LocalTimeNames: 0,
};
const phyFrames: PhyGeneratorConfig = {
  Continuous: 1,
  LengthBytes: 64,
  DestinationNibble: 1,
  SourceNibble: 2,
  RandomPayload: 0,
  PayloadPattern: 0,
  LowRate: 0,
  BadFcs: 0,
};
const channel = { slope: 1, offset: 0 };
/**
 * One object stands in all four places, so a change to one channel would show in each.
 */
const channels = [channel, channel, channel, channel];
const cut = {
  enabled: true,
  dropOthers: false,
  innerIsIp: false,
  keepArp: true,
  offset: 50,
  rules: [],
};
const figures: [number, number] = [1, 2];

/** These answer true, and false where it cannot be done. The order matters: a start, then a stop. */
const writes: Partial<Record<Wrapper, Row>> = {
  typeRecordSet: [PAIR, GONE, 0x1215],
  setEeeAdvertise: [COPPER, TAP, 0, 6],
  setSpeedMode10G: [LOOP, COPPER, 0, true],
  setSpeedMode10GAll: [LOOP, COPPER, false],
  setRgmiiTuning: [PAIR, TAP, 0, 1, true],
  setPortPower: [PAIR, GONE, 0, true],
  startCableTest: [PAIR, TAP, 0],
  pktGenStartT1L: [PAIR, TAP, 0, 0, 64],
  pktGenStartEx: [COPPER, TAP, 0, phyFrames],
  pktGenStop: [COPPER, TAP, 0],
  featuresSave: [TAP, GONE],
  featureMask: [TAP, COPPER, 0, 0],
  setTrafficMode: [TAP, COPPER, 0, 3],
  setBoardSetup: [COPPER, GONE, 0, 0],
  rawFrameSet: [TAP, GONE, false],
  typeFilterSet: [TAP, GONE, 0xffff_ffff_ffff_fff7n],
  typeFilterSave: [TAP, GONE],
  fieldFilterSet: [TAP, GONE, Buffer.alloc(64, 1), false],
  fieldFilterSave: [TAP, GONE],
  dpiSet: [TAP, GONE, Buffer.from("GET"), 7, false],
  dpiSave: [TAP, GONE],
  powerClear: [TAP, COPPER],
  setPoeCalibration: [
    COPPER,
    TAP,
    { date: 5, voltage: channels, current: channels, supply: channel },
  ],
  resetPoeCalibration: [COPPER, TAP],
  sfpEepromWrite: [TAP, COPPER, 0, 0, 0x60, Buffer.from([1])],
  sfpEepromPassword: [TAP, COPPER, 1, Buffer.from([1, 2, 3, 4])],
  captureMetadataSet: [TAP, GONE, { comment: "bench" }],
  captureStatsEnabled: [TAP, GONE, true],
  setCaptureStats: [
    TAP,
    GONE,
    {
      sync: 1,
      deviationPs: 0,
      atNs: 1n,
      received: figures,
      dropped: figures,
      accepted: figures,
      clock: "free",
    },
  ],
  ddConfigure: [TAP, GONE, diskCapture],
  ddStart: [TAP, GONE],
  ddStop: [TAP, GONE],
  ddFinish: [TAP, GONE],
  memStart: [TAP, GONE],
  setMarker: [TAP, GONE, 7],
  memStop: [TAP, GONE],
  pktgenLoad: [GEN, TAP, [{ data: frame, gapWords: 10 }], true],
  pktgenRoute: [GEN, TAP, 1],
  pktgenProfileSet: [GEN, TAP, profile],
  pktgenPpsSet: [GEN, TAP, false, 0],
  pktgenStart: [GEN, TAP, 1, 10],
  pktgenStop: [GEN, COPPER],
  microburstEnable: [TAP, COPPER, 0, true],
  microburstSetRate: [TAP, COPPER, 0, false],
  eyeScanStart: [TAP, COPPER, { port: 0, prescale: 3 }],
  eyeScanAbort: [TAP, COPPER],
  fpgaWrite: [TAP, COPPER, 0x0300, Buffer.from([1])],
  tunnelWrite: [TAP, GONE, [0xf5, 0x5a, 0x80], Buffer.from([1])],
  timingSet: [TAP, GONE, { source: 0, sec: 1_800_000_000, nsec: 0 }],
  setAntennaDelay: [TAP, COPPER, 25],
  firmwareUpdateStart: [LOOP, GONE, join(folder, "none.bin")],
  restartDevice: [GEN, GONE],
};

/** These answer a value, and null where there is none. */
const reads: Partial<Record<Wrapper, Row>> = {
  familyOf: [TAP, GONE],
  macOf: [TAP, GONE],
  deviceType: [TAP, GONE],
  modelOf: [12, 99],
  versions: [TAP, GONE],
  extraInfo: [TAP, GONE],
  identifier: [TAP, GONE],
  typeRecordGet: [TAP, LOOP],
  linkStatus: [TAP, GONE],
  portsSpeed: [COPPER, TAP],
  eeeStatus: [COPPER, TAP, 0],
  speedMode10G: [TAP, COPPER, 0],
  speedMode10GAll: [TAP, COPPER],
  gtDrp: [TAP, COPPER, 0, 0x82, false, 0],
  rgmiiStatus: [PAIR, TAP],
  cableDiag: [PAIR, TAP],
  cableTest1G: [COPPER, TAP, 0],
  pktGenStats: [COPPER, TAP],
  featuresGet: [TAP, GONE],
  savedFeaturesGet: [TAP, GONE],
  trafficMode: [TAP, COPPER],
  rawFrameGet: [TAP, GONE],
  typeFilterGet: [TAP, GONE],
  savedTypeFilterGet: [TAP, GONE],
  fieldFilterGet: [TAP, GONE],
  savedFieldFilterGet: [TAP, GONE],
  dpiGet: [TAP, GONE],
  savedDpiGet: [TAP, GONE],
  statistics: [TAP, COPPER],
  statisticsV1: [COPPER, TAP],
  vlanMap: [TAP, COPPER],
  powerMonitor: [TAP, COPPER],
  poeMeasures: [COPPER, TAP, true],
  poeCalibration: [COPPER, TAP],
  sfpEepromRead: [TAP, COPPER, 0, 0, 0, 256],
  sfpEepromProbe: [TAP, COPPER, 0],
  ddStatus: [TAP, GONE],
  captureState: [TAP, GONE],
  captureMicroburstGet: [TAP, COPPER],
  memHeader: [TAP, GONE],
  streamBlocks: [TAP, COPPER],
  pktgenPps: [GEN, COPPER],
  pktgenStatus: [GEN, COPPER],
  pktgenProfileGet: [GEN, TAP],
  microburstGetRate: [TAP, COPPER, 0],
  microburstStatus: [TAP, COPPER, 0],
  microburstSummary: [TAP, COPPER, 0],
  microburstRing: [TAP, COPPER],
  tunnelEndpointGet: [TAP, COPPER, 0],
  tunnelCutGet: [TAP, COPPER, 0],
  fpgaRead: [TAP, COPPER, 0x0120, 1],
  tunnelRead: [TAP, GONE, [0xf5, 0x5a, 0xfa], 6],
  timingStatus: [TAP, GONE],
  antennaDelay: [TAP, COPPER],
};

/**
 * Copied into a plain record so that a table key can pick the function at run time.
 */
const wrappers: Record<string, unknown> = { ...capture };
/**
 * The cast gives up the check of the arguments: a row whose values no longer fit its wrapper's
 * parameters compiles and shows only when the test runs. A name that is not exported fails as a
 * call of undefined.
 */
const call = (name: string, ...args: unknown[]) =>
  (wrappers[name] as (...args: unknown[]) => unknown)(...args);

test("finds the units and names them", async () => {
  expect(await capture.handleForMac("00:00:5e:00:53:10")).toBe(TAP);
  // The setup makes the list count three units more than it holds; exactly the five real handles
  // must come out.
  expect(capture.deviceIds()).toEqual([TAP, GEN, LOOP, COPPER, PAIR]);
  expect(capture.apiVersion()).toBe("2.7.0.0");
  // This address is written with capitals and the one above with small letters; both lookups have
  // to find their unit.
  expect(capture.handleForMacSync("00:00:5E:00:53:FF")).toBe(LOOP);
  expect(capture.versions(TAP)).toEqual({ driver: "1.13.4.0", firmware: "0.2.5.17", fpga: 496 });
  // The argument is a type number, not a handle. The row for `modelOf` in `reads` likewise passes
  // 12 and 99 as types.
  expect(capture.modelOf(12)).toEqual({ model: "Kelvane Heron+", variant: null });
  expect(capture.optionLegend()).toHaveLength(27);
});

// `await` lets plain answers and promises pass through the same check. Only null counts as "none"
// here: a wrapper that answered undefined or false for the able unit would still pass the first
// line.
describe("reads", () => {
  test.each(Object.entries(reads))("%s", async (name, [can, cannot, ...args]) => {
    expect(await call(name, can, ...args)).not.toBeNull();
    expect(await call(name, cannot, ...args)).toBeNull();
  });
});

// Object keys keep their order, so the rows run as they are written, and what one row does to a
// unit is still there for the next: `ddConfigure` has to stand before `ddStart`, and `pktgenLoad`
// before `pktgenStart`. A new row belongs where its unit is in the right state.
describe("writes", () => {
  test.each(Object.entries(writes))("%s", async (name, [can, cannot, ...args]) => {
    // `toBe` wants exactly true or false, so a wrapper that passed on the library's code, such as
    // 0, would fail.
    expect(await call(name, can, ...args)).toBe(true);
    expect(await call(name, cannot, ...args)).toBe(false);
  });
});

/** These tell a unit that cannot from one that refuses, or answer something else than null. */
const others: Partial<Record<Wrapper, [...Row, answers: [unknown, unknown]]>> = {
  capabilities: [TAP, GONE, [0x37d8adfn, 0n]],
  portMap: [
    TAP,
    GONE,
    [
      [1, 0],
      [0, 1],
    ],
  ],
  t1lTestMode: [PAIR, TAP, 0, 0, [0, -5]],
  captureMicroburstSet: [TAP, COPPER, true, [0, -5]],
  mirrorStart: [TAP, GONE, ["ok", false]],
  mirrorStop: [TAP, GONE, [true, false]],
  pktgenRouteGet: [GEN, TAP, [1, 1]],
  tunnelEndpointSet: [TAP, COPPER, 0, true, [10, 0, 0, 5], 0, [true, null]],
  tunnelCutSet: [TAP, COPPER, 1, cut, [true, null]],
};

describe("answers of more than two kinds", () => {
  test.each(Object.entries(others))("%s", (name, row) => {
    const [can, cannot, ...args] = row;
    // The last element of a row is not an argument but the pair of expected answers. `args` is a
    // new array made by the destructuring, so `pop` leaves the table alone. For `t1lTestMode` it
    // takes off `[0, -5]` and leaves 0 and 0 as arguments: PAIR must then answer 0 and TAP -5.
    const [done, impossible] = args.pop() as [unknown, unknown];
    // Nothing is awaited here, so this table suits only wrappers that answer at once; a promise
    // would not equal the expected value. `toEqual` compares arrays such as the port map by
    // content.
    expect(call(name, can, ...args)).toEqual(done);
    expect(call(name, cannot, ...args)).toEqual(impossible);
  });
});

test("places a frame's addresses and checksums", () => {
  // The offsets count from the start of the frame. The IPv4 header follows the 14 bytes of the
  // Ethernet header, with its checksum at 10, its source at 12 and its destination at 16: 14 + 10
  // = 24, 14 + 12 = 26 and 14 + 16 = 30. Further fields in the answer are allowed.
  expect(capture.pktgenLayout(frame)).toMatchObject({
    srcOffset: 26,
    dstOffset: 30,
    ck1Offset: 24,
  });
  // Long enough for a frame, but its zero bytes do not announce IPv4, so there is nothing to
  // place.
  expect(capture.pktgenLayout(Buffer.alloc(60))).toBeNull();
});

test("writes back the records it reads", () => {
  const features = capture.featuresGet(TAP) as DeviceFeatures;
  // The record is written as a whole, so the change starts from what was read. Comparing all of it
  // afterwards also shows that the fields left alone came back unchanged.
  const sliced = { ...features, Slicing: 1, SlicingLength: 200, PPSCompensation: 3 };
  expect(capture.featuresSet(TAP, sliced)).toBe(true);
  expect(capture.featuresGet(TAP)).toEqual(sliced);
  expect(capture.featuresSet(GONE, features)).toBe(false);

  // If no record comes back, both entries are undefined and the checks below fail, instead of the
  // destructuring throwing.
  const [a, b] = capture.portsSpeed(COPPER) ?? [];
  // Only the second port loses a speed. The first goes back as it was read, which shows that the
  // two entries are not mixed up.
  const speeds = [a, { ...b, _1000_FullDuplex: 0 }] as [PortSpeed, PortSpeed];
  expect(capture.setPortsSpeed(COPPER, speeds)).toBe(true);
  expect(capture.portsSpeed(COPPER)).toEqual(speeds);
});

test("reads what a memory capture holds", async () => {
  // Null is the answer while nothing is being captured: the `memStart` row in `writes` was
  // followed by its `memStop`.
  expect(capture.memGet(TAP)).toBeNull();
  expect(capture.memStart(TAP)).toBe(true);
  // The capture needs time to fill. `waitFor` repeats the check until it stops throwing, for up to
  // ten seconds; a null answer makes the length undefined, which fails the check and so is simply
  // tried again.
  await vi.waitFor(() => expect(capture.memGet(TAP)?.length).toBeGreaterThan(0), 10_000);
  expect(capture.memStop(TAP)).toBe(true);
});

test("reads recorded bursts and their senders", async () => {
  expect(capture.microburstEnable(TAP, 0, true)).toBe(true);
  // Asks anew at each call for the number of the latest burst on port 0, and gives 0 while there
  // is none. That is why the wait below is for more than 0.
  const last = () => capture.microburstRing(TAP)?.written[0] ?? 0;
  await vi.waitFor(() => expect(last()).toBeGreaterThan(0), 10_000);
  expect(capture.microburstEvent(TAP, 0, last())).toMatchObject({ number: last(), port: 0 });
  // A number a hundred past the latest has not been recorded yet, so there is no event to give.
  expect(capture.microburstEvent(TAP, 0, last() + 100)).toBeNull();
  // Undefined while there is no answer, which fails `toContain` and keeps the wait going.
  const senders = () => capture.microburstSources(TAP, 0)?.entries.map((entry) => entry.ip);
  await vi.waitFor(() => expect(senders()).toContain("10.0.0.5"), 10_000);
  expect(capture.microburstSources(COPPER, 0)).toBeNull();
});

test("tells how an update ended and whether a board waits in its boot loader", async () => {
  // Nothing in these tests creates this file, so the update and the recovery below both fail for
  // want of it.
  const none = join(folder, "none.img");
  // True only says that the update has begun. That the file cannot be used comes out later, as the
  // `ret` of the progress, so it has to be waited for.
  expect(capture.firmwareUpdateStart(COPPER, none, 2)).toBe(true);
  await vi.waitFor(() => expect(capture.firmwareUpdateProgress(COPPER)?.ret).toBe(-14), 10_000);
  // Without a unit the progress still answers a record, with a code of its own, and not null.
  expect(capture.firmwareUpdateProgress(GONE)?.ret).toBe(-4);

  // Erasing alone does not bring up the boot loader: `recoveryPresent` stays false until the
  // restart, and even then the board takes a while to appear. PAIR is left in that state, so tests
  // that need it belong above this one.
  expect(await capture.flashErase(PAIR, "fx3")).toBe(true);
  expect(capture.recoveryPresent()).toBe(false);
  expect(capture.restartDevice(PAIR)).toBe(true);
  await vi.waitFor(() => expect(capture.recoveryPresent()).toBe(true), 10_000);
  expect(capture.recoveryBoot(none)).toBe(-3);
});
