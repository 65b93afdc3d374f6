/*
 * Checks that a port's answer is kept while it is no more than 2000 ms old and that each port ages
 * on its own. The driver call is mocked and the clock is faked, so time passes only when the test
 * advances it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import * as capture from "../capture.ts";
import type { UnitEntry } from "../devicehost/entry.ts";
import { detectorRate } from "./detectorrate.ts";

vi.mock("../capture.ts", () => ({ microburstGetRate: vi.fn() }));

beforeEach(() => vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => vi.useRealTimers());

test("a port's detector rate is asked for once in two seconds", () => {
  const ask = vi.mocked(capture.microburstGetRate);
  const rate = { forced: false, is1g: true };
  ask.mockReturnValue(rate);
  const entry = { info: { id: 0 } } as UnitEntry;
  expect(detectorRate(entry, 1)).toBe(rate);

  ask.mockReturnValue(null);
  // Exactly 2000 ms is not yet past the limit, so the old rate still stands over the new null.
  vi.advanceTimersByTime(2000);
  expect(detectorRate(entry, 1)).toBe(rate);
  expect(ask).toHaveBeenCalledTimes(1);
  expect(detectorRate(entry, 0)).toBe(null);

  vi.advanceTimersByTime(1);
  expect(detectorRate(entry, 1)).toBe(null);
  expect(ask).toHaveBeenCalledTimes(3);
});
