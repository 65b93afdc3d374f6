/*
 * Runs the counter reading against a simulated unit on fake timers and checks the frame rates that
 * follow from its counts and times. The mocked device calls move the clock forward themselves, so
 * a renewal can fall between two calls of one reading. The tests share the unit object and set its
 * renewal moment, traffic and mode before they read. Stamped, followed and live counters are each
 * covered.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Reading } from "../../core/shared/reading.ts";
import { readCounters } from "./counters.ts";
import type { UnitEntry } from "./entry.ts";

/** A unit whose every call takes its time, and that renews its counters once a second. */
const unit = vi.hoisted(() => ({
  /** When within a second, ms. */
  renewsAt: 0,
  frames: (_second: number) => 0,
  counted: [0],
  /** Frames a ms, where they are counted as they come. */
  live: 0,
}));

const CALL_MS = 13;
const now = () => performance.now();
/**
 * Renewals are numbered from 0 at renewsAt, and the number is -1 before the first. The 5 s that
 * pass ahead of the first reading keep it from going negative, which the unsigned stamp could not
 * hold.
 */
const lastRenewal = () => Math.floor((now() - unit.renewsAt) / 1000);

vi.mock("../device/index.ts", () => ({
  counters() {
    vi.advanceTimersByTime(CALL_MS);
    if (unit.live) return { counters: [now() * unit.live], dropped: 0 };
    const second = lastRenewal();
    // Adds up the seconds that passed since the last call, so a slow reader still finds the full
    // total: after second 5, a call in second 7 fills in 6 and 7.
    for (let next = unit.counted.length; next <= second; next++) {
      unit.counted[next] = (unit.counted[next - 1] ?? 0) + unit.frames(next);
    }
    return { counters: [unit.counted[second] ?? 0], dropped: 0 };
  },
  fpgaPeek() {
    vi.advanceTimersByTime(CALL_MS);
    const stamp = Buffer.alloc(8);
    stamp.writeBigUInt64LE(BigInt(lastRenewal()) * 1_000_000_000n);
    return [...stamp];
  },
}));

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Frames per second between the readings of a while, as a page works them out. */
function rates(fpga: number, passMs: number, seconds: number): number[] {
  const entry = { device: {}, info: { tenG: true, fpga } } as UnitEntry;
  const found: number[] = [];
  let last: { count: number; at: number } | undefined;
  vi.advanceTimersByTime(5000);
  for (const end = now() + seconds * 1000; now() < end; ) {
    const begun = now();
    const reading = {} as Reading;
    readCounters(entry, reading);
    const { countersStamp, countersAt = 0 } = reading;
    // Both times become seconds: the unit's stamp is in ns, the followed renewal in ms.
    const at = countersStamp === undefined ? countersAt / 1000 : countersStamp / 1e9;
    const count = reading.counters?.[0] ?? 0;
    if (last && at > last.at) found.push((count - last.count) / (at - last.at));
    else if (last) expect(count, "nothing new, or the time with it").toBe(last.count);
    last = { count, at };
    // Takes off what the calls themselves used, so that passes begin passMs apart. The looks
    // between readings fire while this time runs.
    vi.advanceTimersByTime(passMs - (now() - begun));
  }
  return found;
}

/** The rates found in ten minutes, whenever in its second the unit renews its counters. */
function everyRate(fpga: number, passMs: number, frames: (second: number) => number): number[] {
  const found = new Set<number>();
  // Twelve moments, from 0 to 990 ms, put the renewal before, within and after the calls of a
  // reading.
  for (let renewsAt = 0; renewsAt < 1000; renewsAt += 90) {
    Object.assign(unit, { renewsAt, frames, counted: [0] });
    const some = rates(fpga, passMs, 600);
    // Guards against a reader that finds hardly any changes: passes of 4000 ms must give more than
    // 120 rates out of about 150.
    expect(some.length).toBeGreaterThan(480_000 / Math.max(passMs, 1000));
    for (const rate of some) found.add(rate);
  }
  return [...found].sort((a, b) => a - b);
}

// 496 tells its renewals by stamp; 468 lies just below the first stamped bitstream, so its
// renewals are inferred from changed counts.
test.each([496, 468])("a steady wire reads steady for ten minutes on FPGA %i", (fpga) => {
  for (const passMs of [1000, 1001, 1210, 1500, 2700, 4000]) {
    expect(
      everyRate(fpga, passMs, () => 1000),
      `passes of ${passMs} ms`,
    ).toEqual([1000]);
  }
});

test("without the unit's own stamp, a change is rated over whole seconds too", () => {
  // Two seconds may have passed from one reading to the next.
  expect(everyRate(468, 1001, (second) => (second % 3 ? 100 : 500))).toEqual([100, 300, 500]);
  // A span of two seconds over the edge between traffic and silence gives (1000 + 0) / 2 = 500.
  expect(everyRate(468, 1001, (second) => (second % 100 < 50 ? 1000 : 0))).toEqual([0, 500, 1000]);
});

test("live counters are rated to the fraction of a ms, and over a clock that is set", () => {
  unit.live = 100;
  const entry = { device: {}, info: { tenG: false } } as UnitEntry;
  const read = () => {
    const reading = {} as Reading;
    readCounters(entry, reading);
    return [reading.counters?.[0] ?? 0, reading.countersAt ?? 0] as const;
  };
  const [counted, at] = read();
  vi.advanceTimersByTime(1000.4);
  // Setting the wall clock back an hour must not touch the interval, which rests on the monotonic
  // clock.
  vi.setSystemTime(Date.now() - 3_600_000);
  const [later, laterAt] = read();
  expect((later - counted) / (laterAt - at)).toBeCloseTo(100, 3);
  unit.live = 0;
});
