/** The self test of a unit. This version has no tests to run. */

import type { SelfTestMessage, SelfTestOptions } from "../core/shared/selftest.ts";
import type { MemoryCapture, TestedUnit } from "./selftest/engine.ts";

export type { MemoryCapture };

export async function start(
  _entry: TestedUnit,
  _capOp: MemoryCapture,
  _emit: (message: SelfTestMessage) => void,
  _options: SelfTestOptions = {},
): Promise<{ ok: true } | { error: string }> {
  throw new Error("the self test is not available in this version");
}

export function stop(_id: number): boolean {
  return false;
}

export function isRunning(_id: number): boolean {
  return false;
}
