/**
 * The self test: proves a unit whose ports are cabled to each other, with frames of its own. It runs
 * where the unit is, in the device host or in the command-line tool.
 */

import { captureRefusal } from "../core/memcapture.ts";
import type { SelfTestMessage, SelfTestOptions } from "../core/shared/selftest.ts";
import { type MemoryCapture, SelfTest, type TestedUnit } from "./selftest/engine.ts";
import { run } from "./selftest/run.ts";

export type { MemoryCapture };

/** By the unit's id. */
const runs = new Map<number, SelfTest>();

/**
 * Ends with the run, also with one that was stopped. Throws what keeps a run from beginning or from
 * ending as it should; the unit has its settings back by then.
 */
export async function start(
  entry: TestedUnit,
  capOp: MemoryCapture,
  emit: (message: SelfTestMessage) => void,
  options: SelfTestOptions = {},
): Promise<{ ok: true } | { error: string }> {
  const { id } = entry.device;
  if (runs.has(id)) return { error: "a self test is already running on this unit" };
  const test = new SelfTest(entry, capOp, emit, options);
  runs.set(id, test);
  try {
    const refusal = await captureRefusal(entry);
    if (refusal) throw new Error(refusal);
    await run(test);
    return { ok: true };
  } finally {
    runs.delete(id);
  }
}

/** Whether a run was there. It ends as soon as it can, and gives the unit its settings back. */
export function stop(id: number): boolean {
  const test = runs.get(id);
  if (test) test.cancelled = true;
  return test !== undefined;
}

/** The unit's registers are to be left alone meanwhile: capture and registers share one bus. */
export const isRunning = (id: number): boolean => runs.has(id);
