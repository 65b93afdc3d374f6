import { afterEach, expect, it, vi } from "vitest";
import { atMostEvery } from "./atmostevery.ts";

afterEach(() => void vi.useRealTimers());

it("holds back what comes too soon after the last time", () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  const wait = atMostEvery(60_000);
  // The calls fall at 0, 20, 60, 120 and 210 s, and their turns at 0, 60, 120, 180 and 240 s.
  const waits = [0, 20_000, 40_000, 60_000, 90_000].map((pause) => {
    vi.advanceTimersByTime(pause);
    return wait();
  });
  expect(waits).toEqual([0, 40_000, 60_000, 60_000, 30_000]);
});
