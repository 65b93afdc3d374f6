/**
 * Held while a stability bench sends with the unit's generator: another program's frames in between
 * would read as faults of the timestamps.
 */

import { unitLock } from "./basics/unitlock.ts";
import { wording } from "./shared/wording.ts";

export const { take, release, heldElsewhere } = unitLock("bench");

/** What anybody is told who wants that generator. */
export const GENERATOR_TAKEN = wording(
  "the generator is in use by the timestamp stability bench (Diagnostic page) - stop it there first",
);
