/** The self test of a unit. This version has no tests to run. */

import type { BridgeMethods } from "../core/shared/bridge.ts";
import type { Operations } from "../core/shared/hostoperations.ts";
import type { UnitEntry } from "./devicehost/entry.ts";

/** A capture-engine operation bound to the unit under test. */
export type CaptureOperation = (
  op: keyof Operations<"cap", UnitEntry>,
  args?: unknown[],
) => Promise<unknown>;

/** What the window starts a test with. */
export type SelfTestOptions = Parameters<BridgeMethods["selfTestStart"]>[1];

/** One step of a run; which fields a record has follows its phase. */
export interface SelfTestProgress {
  phase: "plan" | "test" | "log" | "progress" | "done";
  [field: string]: unknown;
}

export async function start(
  _entry: UnitEntry,
  _capture: CaptureOperation,
  _progress: (record: SelfTestProgress) => void,
  _options: SelfTestOptions,
): Promise<{ ok: true } | { error: string }> {
  throw new Error("the self test is not available in this version");
}

export function stop(_id: number): boolean {
  return false;
}

export function isRunning(_id: number): boolean {
  return false;
}
