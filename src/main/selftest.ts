/**
 * The self test: proves a unit whose ports are cabled to each other, with frames of its own. It runs
 * where the unit is, in the device host or in the command-line tool.
 */

import * as testlock from "../core/basics/testlock.ts";
import * as benchlock from "../core/benchlock.ts";
import { keepDetectors } from "../core/keepdetectors.ts";
import { captureRefusal, ddHandleOf } from "../core/memcapture.ts";
import type { SelfTestMessage, SelfTestOptions } from "../core/shared/selftest.ts";
import { type MemoryCapture, SelfTest, type TestedUnit } from "./selftest/engine.ts";
import { giveBackAside } from "./selftest/leftaside.ts";
import { chosenTests, needsCable } from "./selftest/plan.ts";
import { run } from "./selftest/run.ts";

export type { MemoryCapture };

interface Run {
  readonly test: SelfTest;
  readonly ended: Promise<void>;
}

/** By the unit's id. */
const runs = new Map<number, Run>();

/**
 * Ends with the run, also with one that was stopped. Throws what kept it from beginning or broke it
 * off; the unit has its settings back by then.
 */
export async function start(
  entry: TestedUnit,
  capOp: MemoryCapture,
  emit: (message: SelfTestMessage) => void,
  options: SelfTestOptions = {},
): Promise<{ ok: true } | { error: string }> {
  const { id } = entry.device;
  if (runs.has(id)) return { error: testlock.RUNS_ALREADY };
  const test = new SelfTest(entry, capOp, emit, options);
  const ended = testlock.asTest(() => begin(test)).finally(() => runs.delete(id));
  runs.set(id, { test, ended });
  await ended;
  return { ok: true };
}

async function begin(test: SelfTest): Promise<void> {
  const plan = chosenTests(test);
  test.takesUnit = plan.some(needsCable);
  const { mac } = test.entry.info;
  // A run that only asks leaves the unit to everybody: who sends with it goes on, and can stop.
  const isTaken = test.takesUnit ? !testlock.take(mac) : testlock.heldElsewhere(mac);
  if (isTaken) throw new Error(testlock.RUNS_ALREADY);
  try {
    if (benchlock.heldElsewhere(mac)) throw new Error(benchlock.GENERATOR_TAKEN);
    const refusal = await captureRefusal(test.entry);
    if (refusal) throw new Error(refusal);
    if (!test.takesUnit) return await run(test, plan);
    const handle = await ddHandleOf(test.entry);
    if (handle !== null) await giveBackAside({ handle, mac });
    // The unit turns its detectors on with each capture.
    await keepDetectors(test.entry, () => run(test, plan));
  } finally {
    testlock.release(mac);
  }
}

/** Whether a run was there. It ends as soon as it can, and gives the unit its settings back. */
export function stop(id: number): boolean {
  const found = runs.get(id);
  if (found) found.test.cancelled = true;
  return found !== undefined;
}

/** For a process that ends: stops every run and waits for its end. */
export async function stopAll(): Promise<void> {
  const ending = [...runs.values()].map(({ ended }) => ended);
  for (const id of runs.keys()) stop(id);
  await Promise.allSettled(ending);
}

/** The unit's registers are to be left alone meanwhile: capture and registers share one bus. */
export const isRunning = (id: number): boolean => runs.has(id);
