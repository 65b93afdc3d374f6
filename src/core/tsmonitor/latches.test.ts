/*
 * Feeds hand-made latch reads to Latches and checks what signal() and pairs() then tell. Each edge
 * has a one-byte number and a time built from a second of the run and an offset. Timers are fake
 * because take() stamps a read with performance.now(), and comparePairs() goes by how far apart
 * two stamps are.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { Reference } from "../shared/stability.ts";
import { Latches } from "./latches.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The fill leaves the number in bytes 0 and 9 once the timestamp has overwritten bytes 1 to 8;
 * take() wants both to agree.
 */
function latch(seq: number, ts: bigint): number[] {
  const bytes = Buffer.alloc(10, seq);
  bytes.writeBigUInt64LE(ts, 1);
  return [...bytes];
}

const DAY = 1_800_000_000n * 1_000_000_000n;
/** The timestamp of an edge in a second of the run, as far off as told. */
const at = (second: number, offNs: number) => DAY + BigInt(second * 1e9 + offNs);

it("counts from the second edge on, and the clock from the third", () => {
  const latches = new Latches(4000);
  const gps = () => latches.signal("gps", true, 31, 5);
  latches.take("gps", null);
  // A torn read, 254 in front and 253 behind, is ignored. The whole one after it is the first
  // edge, which is dropped as possibly old.
  latches.take("gps", [...latch(254, at(0, 0)).slice(0, 9), 253]);
  latches.take("gps", latch(254, at(0, 0)));
  expect(gps()).toMatchObject({ last: null, overall: null });
  latches.take("gps", latch(255, at(1, -20)));
  latches.take("gps", latch(255, at(1, -20)));
  expect(gps()).toMatchObject({ last: -20, overall: { n: 1 }, clock: { overall: null } });
  // One edge was missed: both seconds share what was counted.
  latches.take("gps", latch(1, at(3, 980)));
  // From 255 to 1 is two edges modulo 256, and 2 s plus 1000 ns: 500 ns too much per second, or
  // 0.5 ppm.
  expect(gps().clock.overall).toMatchObject({ n: 1, mean: 0.5 });
  // Four edges are more than MOST_EDGES, so the phase counts but the clock gets no value.
  latches.take("gps", latch(5, at(7, 0)));
  expect(gps()).toMatchObject({ last: 0, overall: { n: 3 }, clock: { overall: { n: 1 } } });
  latches.interrupt();
  latches.take("gps", latch(6, at(8, 0)));
  expect(gps().clock.overall?.n).toBe(1);
});

it("compares two references on the same second alone", () => {
  const latches = new Latches(4000);
  let seq = 1;
  const edges = (...pairs: [Reference, number][]) => {
    seq++;
    for (const [key, offNs] of pairs) latches.take(key, latch(seq, at(seq, offNs)));
  };
  const offsets = () => {
    latches.comparePairs();
    return latches.pairs(31, 5)["gps-host"].overall;
  };
  edges(["gps", 0], ["host", 0]);
  expect(offsets()).toBeNull();
  edges(["gps", 400_000_000], ["host", -300_000_000]);
  // 400 ms less -300 ms is 700 ms, which folds to -300 ms.
  expect(offsets()).toMatchObject({ n: 1, mean: -300_000_000 });
  expect(offsets()?.n).toBe(1);
  // Only one of them has a new edge.
  edges(["gps", 0]);
  expect(offsets()?.n).toBe(1);
  vi.advanceTimersByTime(1101);
  // The gps edge is still unused, but was read 1101 ms earlier, just past SAME_SECOND_MS.
  edges(["host", 0]);
  expect(offsets()?.n).toBe(1);
  edges(["gps", 250_000_000], ["host", -250_000_000]);
  // A difference of exactly half a second folds to the negative side.
  expect(offsets()).toMatchObject({ n: 2, min: -500_000_000 });
});
