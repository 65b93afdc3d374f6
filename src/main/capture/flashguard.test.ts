import { expect, test } from "vitest";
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
  expect([canBeMet(8, false), canBeMet(8, true), canBeMet(8, false)]).toEqual([false, false, true]);
  expect(functions.restartDevice(8)).toBe(RESULT.AGAIN);
  expect(reached).toEqual([]);
});
