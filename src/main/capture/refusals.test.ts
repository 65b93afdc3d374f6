import { beforeEach, expect, test, vi } from "vitest";
import { RESULT } from "../../core/shared/results.ts";
import { noted } from "./functions.ts";
import { insist, patience } from "./refusals.ts";

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["performance"] });
  return () => void vi.useRealTimers();
});

test("a refused call is made three times, any other answer counts at once", () => {
  const { FAILED, UNSUPPORTED } = RESULT;
  for (const [codes, answer, calls] of [
    [[0], 0, 1],
    [[FAILED, FAILED, 0], 0, 3],
    [[FAILED, FAILED, FAILED, 0], FAILED, 3],
    [[UNSUPPORTED, 0], UNSUPPORTED, 1],
    [[FAILED, UNSUPPORTED, 0], UNSUPPORTED, 2],
  ] as const) {
    const call = vi.fn(() => noted(codes[call.mock.calls.length - 1]));
    expect(insist(call)).toBe(answer);
    expect(call).toHaveBeenCalledTimes(calls);
  }
});

test("a call that runs into its time-out is not made again, a slow one is", () => {
  for (const [ms, calls] of [
    [400, 3],
    [700, 2],
    [3500, 1],
  ] as const) {
    const call = vi.fn(() => noted(RESULT.FAILED, ms));
    insist(call);
    expect(call).toHaveBeenCalledTimes(calls);
  }
});

test("a refusal counts once it has stood for the whole time", () => {
  const isOver = patience(5000);
  const after = (ms: number, isRefused: boolean) => {
    vi.advanceTimersByTime(ms);
    return isOver(isRefused);
  };
  expect(after(0, true)).toBe(false);
  expect(after(4000, true)).toBe(false);
  expect(after(900, false)).toBe(false);
  expect(after(200, true)).toBe(false);
  expect(after(4900, true)).toBe(false);
  expect(after(100, true)).toBe(true);
});
