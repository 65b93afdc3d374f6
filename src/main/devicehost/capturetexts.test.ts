/*
 * Checks the texts and figures that accompany a capture: the sentence on the clock, the metadata
 * of a file and the statistics of each second. The capture library and the device module are
 * mocked, so no unit is needed. Sentences and metadata are compared as returned, while statistics
 * are read from the last call to the mocked setCaptureStats. Counts build up on the unit entry, so
 * the order of pushes within a test matters and a fresh unit starts again from zero.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import type { TimingStatus } from "../../core/shared/reading.ts";
import * as capture from "../capture.ts";
import { captureMetadata, clockLine, countAnew, pushCaptureStats } from "./capturetexts.ts";
import type { UnitEntry } from "./entry.ts";

vi.mock("../capture.ts", () => ({
  NO_FIGURE: 0xffff_ffff_ffff_ffffn,
  apiVersion: () => "2.6.14.0",
  versions: () => ({ driver: "1.12.0.0", firmware: "0.2.5.14", fpga: 492 }),
  timingStatus: vi.fn(),
  setCaptureStats: vi.fn(),
}));

/**
 * Vitest moves vi.mock above the imports, so its factory can only use a variable that is hoisted
 * along with it.
 */
const speedMode = vi.hoisted(() => vi.fn());
vi.mock("../device/index.ts", () => ({ speedMode }));

const HANDLE = 0;

/**
 * Holds just the fields these tests need; the cast covers the rest. `more` is spread last and so
 * replaces a default.
 */
function unit(more: Partial<UnitEntry["info"]> = {}): UnitEntry {
  const info = { name: "Kelvane Heron", mac: "02:00:00:00:00:01", tenG: true, fpga: 492, ...more };
  return { info } as UnitEntry;
}

/**
 * The values reach the edges of the wording: one satellite gives the singular, -3.14 is shown as
 * -3.1, and a precision of 9999 is left out where 12 is printed.
 */
const disciplined = {
  boardState: 0,
  fix: 2,
  usedSats: 1,
  gpsPps: 1,
  externalPps: 0,
  timestampSync: 1,
  deviation: -3.14,
  precision: 9999,
  timeSource: 2,
} as TimingStatus;

beforeEach(() => {
  vi.mocked(capture.timingStatus).mockReturnValue(disciplined);
});

describe("the clock sentence", () => {
  test("of a unit without a timing board tells who set its time", () => {
    const entry = unit();
    expect(clockLine(entry, HANDLE)).toBe(
      "timestamps: free running (device counter, no PPS to discipline it), set from the host clock when the Manager found the device - no timing board in this unit",
    );
    // Date.UTC counts months from 0, so 11 is the December of the expected text.
    entry.timeSet = { source: 5, at: Date.UTC(2026, 11, 30, 4, 5, 6) };
    expect(clockLine(entry, HANDLE)).toContain(
      ", time set from SNTP at 2026-12-30 04:05:06 UTC - no",
    );
  });

  test.each([
    [
      {},
      "timestamps: disciplined to the PPS, time set from GPS, GPS 3D fix (1 satellite used), GPS PPS present, deviation from PPS -3.1 ns",
    ],
    [
      { timestampSync: 0, usedSats: 7, precision: 12, externalPps: 1, timeSource: 9 },
      "timestamps: free running (not synchronised to a PPS), time set from source 9, GPS 3D fix (7 satellites used), GPS PPS present, external PPS present, PPS precision 12 ns",
    ],
    [
      { boardState: 2 },
      "timestamps: device counter - a timing board is fitted but was not available at start (locked), so its state is unknown",
    ],
  ])("of a GPS unit, case %#", (change, sentence) => {
    // Each case changes only the named fields of the disciplined status. A time source without a
    // name, such as 9, is printed by its number.
    vi.mocked(capture.timingStatus).mockReturnValue({ ...disciplined, ...change });
    expect(clockLine(unit({ gps: true }), HANDLE)).toBe(sentence);
  });
});

test("a file names the unit, the versions and each port's speed", () => {
  const entry = unit();
  // True is 1 Gb/s. Null is an unknown speed: it becomes 0 in speedB and is missing from the text
  // of port B.
  entry.lastFound = { speed: [true, null], modTick: 0 };
  expect(captureMetadata(entry, HANDLE, { rawFrame: true, comment: "lab 3" })).toMatchObject({
    fcsLen: 0,
    speedA: 1e9,
    speedB: 0,
    hardware: "Ostevar Kelvane Heron, 02:00:00:00:00:01",
    application: expect.stringMatching(
      /^Kelvane Manager \d+\.\d+, API 2\.6\.14\.0, driver 1\.12\.0\.0, FPGA 492, firmware 0\.2\.5\.14$/,
    ),
    comment: "lab 3",
    portA: "Kelvane Heron port A, 1 Gb/s, full frames with preamble",
    portB: "Kelvane Heron port B, full frames with preamble",
  });
  // Until here the mock returned undefined and the last reading counted; now its answer wins, and
  // false is 10 Gb/s.
  speedMode.mockReturnValue([true, false]); // changed since the last reading
  expect(captureMetadata(entry, HANDLE, {})).toMatchObject({ speedA: 1e9, speedB: 1e10 });
});

describe("a second of statistics", () => {
  function push(entry: UnitEntry, counters: number[] | null, timing?: TimingStatus) {
    pushCaptureStats(entry, HANDLE, { id: 0, at: 1000, counters, timing });
    return vi.mocked(capture.setCaptureStats).mock.lastCall?.[1];
  }
  //              drops  -  -  -  port A: valid, bad ...  port B
  const first = [4, 5, 0, 0, 0, 100, 10, 0, 0, 0, 200, 0, 0, 0, 0, 9];
  // Against the first: port A receives (150 + 11) - (100 + 10) = 51 and accepts 50, drops rise by
  // 2 and 4. Port B falls from 200 to 20, which has to count as 0 and not as a huge number.
  const later = [6, 9, 0, 0, 0, 150, 11, 0, 0, 0, 20, 0, 0, 0, 0, 15];

  test("counts from the capture's first, and never wraps", () => {
    const entry = unit({ fpga: 493 });
    expect(push(entry, first)).toMatchObject({ received: [0n, 0n], dropped: [0n, 0n] });
    expect(push(entry, later)).toMatchObject({
      atNs: 1_000_000_000n,
      received: [51n, 0n],
      accepted: [50n, 0n],
      dropped: [2n, 4n],
    });
  });

  test("leaves out drops that the unit counts for both ports together", () => {
    // The default fpga of 492 is what differs from the test above, where 493 tells the drops per
    // port.
    const entry = unit();
    push(entry, first);
    expect(push(entry, later)).toMatchObject({ dropped: [capture.NO_FIGURE, capture.NO_FIGURE] });
  });

  test("is as the last one while the unit does not tell its counters", () => {
    const entry = unit({ fpga: 493 });
    // Before any counters have come, frames are 0 but drops are unknown, which is not the same as
    // none.
    expect(push(entry, null)).toMatchObject({
      received: [0n, 0n],
      dropped: [capture.NO_FIGURE, capture.NO_FIGURE],
    });
    push(entry, first);
    push(entry, later);
    expect(push(entry, null)).toMatchObject({ received: [51n, 0n], dropped: [2n, 4n] });
    countAnew(entry);
    expect(push(entry, null)).toMatchObject({ received: [0n, 0n] });
  });

  test("says what the clock is worth", () => {
    const entry = unit();
    expect(push(entry, first)).toMatchObject({ sync: 0xf40, deviationPs: 0 });
    entry.timeSet = { source: 5, at: 0 };
    expect(push(entry, first)).toMatchObject({ sync: 0x560 });
    // The deviation changes its unit: -3.14 ns becomes -3140 ps.
    expect(push(unit(), first, disciplined)).toMatchObject({ sync: 0x25b, deviationPs: -3140 });
  });
});
