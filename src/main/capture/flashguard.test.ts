import { expect, test } from "vitest";
import { RESULT } from "../../core/shared/results.ts";
import { guardFlash } from "./flashguard.ts";
import { type Functions, noted } from "./functions.ts";

test("a program whose first question is refused leaves a unit alone that another one writes", () => {
  const answers = [RESULT.FAILED, RESULT.AGAIN];
  const reached: number[] = [];
  const functions = {
    getMac: () => RESULT.FAILED,
    fwUpdateProgress: () => noted(answers.shift(), 3500),
    restartDevice: (id: number) => reached.push(id),
  } as unknown as Functions;
  guardFlash(functions);
  expect(functions.restartDevice(7)).toBe(RESULT.AGAIN);
  expect(reached).toEqual([]);
});
