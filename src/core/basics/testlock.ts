/**
 * Held for the whole of a unit's self test, which takes the memory stream anew for each of its
 * rounds: between them, no program's tunnel termination may use the stream or the generator.
 */

import { AsyncLocalStorage } from "node:async_hooks";
import { wording } from "../shared/wording.ts";
import { unitLock } from "./unitlock.ts";

const lock = unitLock("selftest");

export const { take, release, heldElsewhere } = lock;

/** What anybody is told who wants such a unit. */
export const RUNS_ALREADY = wording("a self test is already running on this unit");

export const isTested = (mac: string | null): boolean => lock.ours(mac) || heldElsewhere(mac);

const ownWork = new AsyncLocalStorage<true>();

/** All that the work does, now or later, is done by the test. */
export const asTest = <Answer>(work: () => Answer): Answer => ownWork.run(true, work);

/** Whether the unit is tested by somebody else than who asks: his changes would read as its faults. */
export const isTestedByOthers = (mac: string | null): boolean =>
  lock.ours(mac) ? !ownWork.getStore() : heldElsewhere(mac);
