/** Carries a run out, from setting the unit aside to giving it back. */

import { messageOf } from "../../core/shared/failure.ts";
import type { Verdict } from "../../core/shared/selftest.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { settledCounters } from "./counters.ts";
import { Cancelled, GONE, type SelfTest } from "./engine.ts";
import { noteInherited } from "./phygenerator.ts";
import type { PlannedTest } from "./plan.ts";
import { keepSpeeds, neutralise, openTunnels } from "./setaside.ts";
import { areUp, ensureSpeed, waitLink } from "./speed.ts";
import { TestRun } from "./testrun.ts";

type Counts = Record<Verdict, number>;

export async function run(test: SelfTest, plan: readonly PlannedTest[]): Promise<void> {
  const startedAt = performance.now();
  const counts: Counts = { pass: 0, fail: 0, skip: 0 };
  let isRestored = false;
  try {
    if (test.takesUnit) await takeUnit(test);
    test.emit({ phase: "plan", tests: plan.map(({ id, name }) => ({ id, name })) });
    if (isWhole(test)) await ensureSpeed(test, test.topSpeed);
    let previous: PlannedTest | null = null;
    for (const planned of plan) {
      test.checkCancelled();
      counts[await runTest(test, planned, previous)]++;
      previous = planned;
    }
  } catch (failure) {
    if (!(failure instanceof Cancelled)) throw failure;
  } finally {
    isRestored = await test.restore();
  }
  const ms = Math.round(performance.now() - startedAt);
  const restoredTo = speedsOf(test);
  test.emit({ phase: "done", ...counts, ms, cancelled: test.cancelled, restoredTo, isRestored });
}

const isWhole = ({ options }: SelfTest): boolean => !options.only?.length;

/** Sets aside what is in the way, and looks for the cable where no test does. */
async function takeUnit(test: SelfTest): Promise<void> {
  await openTunnels(test);
  await keepSpeeds(test);
  await neutralise(test);
  const { topSpeed } = test;
  if (topSpeed.kind === "10g" && topSpeed.oneGig) {
    test.warn(wording("nothing is tested at 10 Gb/s: an SFP module is made for 1 Gb/s"));
  }
  // The test that finds out may not be among them.
  if (!isWhole(test)) test.loopback = await findsItself(test);
}

/** Whether the ports see each other, which they don't while each runs at a speed of its own. */
async function findsItself(test: SelfTest): Promise<boolean> {
  if (areUp(await waitLink(test, 6000))) return true;
  await ensureSpeed(test, test.topSpeed);
  return areUp(device.links(test.dev));
}

async function runTest(
  test: SelfTest,
  { id, run }: PlannedTest,
  previous: PlannedTest | null,
): Promise<Verdict> {
  test.emit({ phase: "test", id, state: "running" });
  const r = new TestRun();
  if (test.cleared.length > 0) {
    r.note(wording("set aside for the run"), test.cleared.splice(0).join("; "));
  }
  await stopInherited(test, r, previous);

  const startedAt = performance.now();
  let error: string | null = null;
  try {
    await run(test, r);
  } catch (failure) {
    if (failure instanceof Cancelled) throw failure;
    error = messageOf(failure);
  }
  // What it then found says nothing of the unit.
  if (test.isGone) throw new Error(GONE);
  const { checks, notes, skipped, result, failed } = r;
  const state = skipped !== null ? "skip" : error !== null || failed ? "fail" : "pass";
  const ms = Math.round(performance.now() - startedAt);
  test.emit({ phase: "test", id, state, ms, checks, notes, skipped, error, result });
  return state;
}

/** Whatever else sends would be counted among the test's own frames. */
async function stopInherited(
  test: SelfTest,
  r: TestRun,
  previous: PlannedTest | null,
): Promise<void> {
  // Where there is no generator, its registers may read as if it ran.
  if (!test.takesUnit || !test.canGenerate) return;
  if (!device.pktgenStatus(test.dev, 0)?.running) return;
  const from = previous ? ` - left by ${previous.id}` : "";
  noteInherited(r, from);
  device.pktgenStop(test.dev, 0);
  await settledCounters(test);
}

/** Where a 10 Gb/s unit was left; null for others, and when it does not say. */
function speedsOf({ entry, dev }: SelfTest): string | null {
  const modes = entry.info.tenG ? device.speedMode(dev) : null;
  if (!modes) return null;
  const [a, b] = modes.map((oneGig) => (oneGig ? "1 Gb/s" : "10 Gb/s"));
  return a === b ? `${a}` : `A ${a}, B ${b}`;
}
