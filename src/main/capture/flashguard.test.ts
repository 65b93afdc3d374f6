/*
 * Puts the guard around made-up function tables and checks which calls still come through. The
 * fake progress call supplies the unit's answers, and the guard's decision shows in the code
 * returned or in `reached`. The guard remembers units by id at module level, so each test takes
 * ids of its own: a reused one could meet an answer still remembered.
 */
import { expect, test } from "vitest";
import { unitLock } from "../../core/basics/unitlock.ts";
import { RESULT } from "../../core/shared/results.ts";
import { canBeMet, guardFlash } from "./flashguard.ts";
import { type Functions, noted } from "./functions.ts";

const reached: number[] = [];

/** A unit that another program writes, and that is long in saying so. */
function written(...answers: number[]): Functions {
  const functions = {
    getMac: () => RESULT.FAILED,
    fwUpdateProgress: () => noted(answers.shift(), 3500),
    restartDevice: (id: number) => reached.push(id),
  } as unknown as Functions;
  guardFlash(functions);
  return functions;
}

test("a program whose first question is refused leaves a unit alone that another one writes", () => {
  const functions = written(RESULT.FAILED, RESULT.AGAIN);
  expect(functions.restartDevice(7)).toBe(RESULT.AGAIN);
  expect(reached).toEqual([]);
});

test("a unit that hung when it was met is asked anew whether it is being written", () => {
  const functions = written(RESULT.FAILED, RESULT.FAILED, RESULT.AGAIN);
  // Each meeting uses up one answer, since a timeout is not asked again on the spot. The second is
  // late, but `getMac` fails too, so it gives false. The third hears AGAIN, which is no timeout,
  // and gives true.
  expect([canBeMet(8, false), canBeMet(8, true), canBeMet(8, false)]).toEqual([false, false, true]);
  expect(functions.restartDevice(8)).toBe(RESULT.AGAIN);
  expect(reached).toEqual([]);
});

test("which calls reach a unit that somebody else tests or writes", () => {
  const keys = ["linkStatus", "mcStop", "setFeatures", "dpiSet", "flashErase"] as const;
  const written = 10;
  const functions = {
    getMac: (id: number, mac: Buffer) => mac.fill(id) && 0,
    fwUpdateProgress: (id: number) => noted(id === written ? RESULT.AGAIN : 0),
    ...Object.fromEntries(keys.map((key) => [key, () => 0])),
  } as unknown as Functions;
  guardFlash(functions);
  const reaching = (id: number) =>
    keys.filter((key) => (functions[key] as (id: number) => unknown)(id) === 0);

  expect(reaching(9)).toEqual(keys);
  const test = unitLock("selftest");
  // The MAC that the fake `getMac` writes for id 9.
  test.take("09:09:09:09:09:09");
  // `setFeatures` and `dpiSet` change the unit, so the self test's lock keeps them out.
  expect(reaching(9)).toEqual(["linkStatus", "mcStop", "flashErase"]);
  test.release("09:09:09:09:09:09");
  expect(reaching(written)).toEqual(["flashErase"]);
});
