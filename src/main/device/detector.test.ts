import { beforeEach, expect, test, vi } from "vitest";
import * as capture from "../capture.ts";
import { microburst, microburstSources, microburstSummary, withLoad } from "./detector.ts";
import { FakeUnit } from "./testing.ts";

vi.mock("../capture.ts");

const status: capture.MicroburstStatus = {
  enabled: true,
  link1g: false,
  active: false,
  sequence: 1,
  wireBytes: 0,
  linkBytesPerClock: 8,
  saturatedClocks: 0,
  tierPeakBytes: [0, 0, 0, 0],
  windowPeakBytes: [8192, 65536, 524288],
};

beforeEach(() => {
  vi.mocked(capture.microburstStatus).mockReturnValue({ ...status, link1g: true });
});

test("the window peaks become shares of what the link carries", () => {
  expect(withLoad(status, 1)).toMatchObject({ windowPct: [50, 50, 50], peakPct: 50 });
  expect(withLoad({ ...status, windowPeakBytes: [99999, 0, 0] }, 1).windowPct).toEqual([100, 0, 0]);
  const slow = withLoad({ ...status, link1g: true, linkBytesPerClock: 0 }, 8);
  expect(slow).toMatchObject({ bytesPerClock: 0.8, windowScale: 8 });
});

test.each([
  [392, 1],
  [393, 8],
])("on FPGA %i a window at 1 Gb/s lasts %i times as long", (fpga, windowScale) => {
  const unit = new FakeUnit();
  // A version that cannot be read once is asked for again.
  unit.fpga = null;
  expect(microburst(unit.device, 0)?.windowScale).toBe(1);
  unit.fpga = fpga;
  expect(microburst(unit.device, 0)?.windowScale).toBe(windowScale);
});

test("the depth of the ring is kept once it is known", () => {
  const sources = { valid: true, sequence: 1, unattributed: 0, live: 0, entries: [] } as const;
  const ring = { written: [0, 0], lost: [0, 0], depth: 6, pollMs: 20, mergeMs: 0, nowMs: 0 };
  vi.mocked(capture.microburstSources).mockReturnValue({ ...sources, entries: [] });
  const read = vi.mocked(capture.microburstRing).mockReturnValueOnce(null).mockReturnValue(ring);
  const unit = new FakeUnit();
  const depths = [1, 2, 3].map(() => microburstSources(unit.device, 0)?.depth);
  expect(depths).toEqual([4, 6, 6]);
  expect(read).toHaveBeenCalledTimes(2);
});

test.each([
  [392, undefined],
  [393, [0, 0, 0]],
])("on FPGA %i a second's window peaks are %j", (fpga, winPeakBytes) => {
  const unit = new FakeUnit();
  unit.fpga = fpga;
  const second = { winPeakBytes: [0, 0, 0] } as ReturnType<typeof capture.microburstSummary>;
  vi.mocked(capture.microburstSummary).mockReturnValue(second);
  expect(microburstSummary(unit.device, 0)?.winPeakBytes).toEqual(winPeakBytes);
});
