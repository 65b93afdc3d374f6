/**
 * Held for the whole of a unit's self test, which takes the memory stream anew for each of its
 * rounds: between them, no program's tunnel termination may use the stream or the generator.
 */

import { unitLock } from "./unitlock.ts";

const lock = unitLock("selftest");

export const { take, release, heldElsewhere } = lock;

export const isTested = (mac: string | null): boolean => lock.ours(mac) || heldElsewhere(mac);
