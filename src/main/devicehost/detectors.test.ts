/*
 * Checks which recorded bursts and sender tables a reading picks up from one pass to the next. The
 * device is mocked, and each test scripts what the unit holds and how that moves on between
 * passes. Every pass of a test reads through the same entry, so later passes show what the earlier
 * ones left over.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { PortIndex } from "../../core/shared/ports.ts";
import type { Reading } from "../../core/shared/reading.ts";
import * as device from "../device/index.ts";
import { readDetectors } from "./detectors.ts";
import type { UnitEntry } from "./entry.ts";

vi.mock("../features.ts", () => ({ reconcile: (_: unknown, status: unknown) => status }));
vi.mock("../streamlink.ts", () => ({}));
vi.mock("../device/index.ts", () => ({
  microburst: () => null,
  microburstSummary: () => null,
  microburstRing: vi.fn(),
  microburstEvent: vi.fn((_, port, number) => (number === 21 ? null : { port, number })),
  microburstSources: vi.fn(),
}));

/**
 * A fixed reading time, so that the stamps of sender tables can be checked as offsets from it.
 */
const AT = 1_000_000;
let entry: UnitEntry;

function read(): Reading {
  const reading: Reading = { id: 0, at: AT };
  readDetectors(entry, reading);
  return reading;
}

beforeEach(() => {
  entry = { info: { fpga: 465 } } as UnitEntry;
});

test("recorded bursts are taken six a port and pass, from what the unit still holds", () => {
  // With 30 written and room for 16, port A still holds 15 to 30. The passes try 15 to 20, 21 to
  // 26 and 27 to 30; number 21 yields nothing yet uses up one of its pass's six places.
  vi.mocked(device.microburstRing).mockReturnValue({ written: [30, 2], depth: 16 } as never);
  const numbers = () => read().events?.map(({ port, number }) => `${"AB"[port]}${number}`);
  expect(numbers()).toEqual(["A15", "A16", "A17", "A18", "A19", "A20", "B1", "B2"]);
  // One that the unit has overwritten meanwhile is passed over.
  expect(numbers()).toEqual(["A22", "A23", "A24", "A25", "A26"]);
  expect(numbers()).toEqual(["A27", "A28", "A29", "A30"]);
  expect(numbers()).toEqual([]);
});

test("a reader that falls behind goes on with the bursts that the unit still holds", () => {
  const written: [number, number] = [0, 0];
  vi.mocked(device.microburstRing).mockImplementation(() => ({ written, depth: 16 }) as never);
  vi.mocked(device.microburstEvent).mockImplementation((_, port, number) =>
    number > written[port as PortIndex] - 16 ? ({ port, number } as never) : null,
  );
  for (let pass = 0; pass < 10; pass++) {
    written[0] += 20;
    // After the first pass 5 to 10 are taken; by the second, 40 are written and 25 is the oldest
    // held. Going on from 11 would find only overwritten bursts and come back short of six.
    expect(read().events).toHaveLength(6);
  }
  // A unit that started anew counts from 1 again.
  written[0] = 2;
  expect(read().events?.map(({ number }) => number)).toEqual([1, 2]);
});

test("the sender tables of missed seconds are fetched and stamped a second apart", () => {
  // The highest 16-bit sequence, so that the next tables wrap to 0, 1 and 2 and must still count
  // as three newer seconds.
  let newest = 0xffff;
  const sources = vi.mocked(device.microburstSources).mockImplementation((_, port, back = 0) =>
    // The depth counts bursts on some units; of its seconds each holds a few.
    port === 1 || back > 3
      ? null
      : ({ valid: true, depth: 200, sequence: (newest - back) & 0xffff } as never),
  );
  const tables = () => read().senders?.map(({ sequence, at }) => [sequence, at - AT]);
  expect(tables()).toEqual([[0xffff, 0]]);
  expect(tables()).toEqual([]);
  newest = 2;
  expect(tables()).toEqual([
    [0, -2000],
    [1, -1000],
    [2, 0],
  ]);
  newest = 160;
  // Clears the recorded calls but keeps the implementation, so the count below covers one pass.
  sources.mockClear();
  expect(tables()).toEqual([
    [157, -3000],
    [158, -2000],
    [159, -1000],
    [160, 0],
  ]);
  // 158 seconds were missed and the depth claims 200, but the search has to stop soon after the
  // first table that is gone.
  expect(sources.mock.calls.length).toBeLessThan(8);
});

test("a table that the unit has moved on from is not taken twice", () => {
  let newest = 10;
  vi.mocked(device.microburstSources).mockImplementation((_, port, back = 0) => {
    if (port === 1) return null;
    // A second ends right after the newest table was read.
    const sequence = (back === 0 ? newest++ : newest) - back;
    return { valid: true, depth: 4, sequence } as never;
  });
  const tables = () => read().senders?.map(({ sequence }) => sequence);
  expect(tables()).toEqual([10]);
  newest = 13;
  expect(tables()).toEqual([11, 12, 13]);
});
