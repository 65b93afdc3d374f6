import { beforeEach, expect, test, vi } from "vitest";
import { RESULT } from "../../core/shared/results.ts";
import { noted } from "./functions.ts";
import { hurried, insist, patience } from "./refusals.ts";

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

test("a slow call is made again, too, but not on a unit that hangs, nor where all others wait", () => {
  const callsOf = (ms: number, code: number = RESULT.FAILED, unit = 1) => {
    const call = vi.fn(() => noted(code, ms, unit));
    insist(call);
    return call.mock.calls.length;
  };
  expect([callsOf(1100), callsOf(1100), callsOf(400)]).toEqual([3, 1, 3]);
  expect([callsOf(3500), callsOf(3500, 0, 2), callsOf(3500)]).toEqual([3, 1, 1]);
  expect([callsOf(0, 0), callsOf(1100)]).toEqual([1, 3]);
  callsOf(0, 0);
  expect(hurried(() => [callsOf(400), callsOf(700), callsOf(1100)])).toEqual([3, 2, 1]);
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
