/**
 * One owner at a time for a unit's memory capture, among every program that runs them: this one,
 * the command-line tool and the Wireshark capture source, which takes the lock by its name. The
 * driver keeps a capture running after its program has died and knows no owner: a lock that can be
 * taken means that any capture still running is a leftover.
 */

import { unitLock } from "./basics/unitlock.ts";

export const { take, release, heldElsewhere, ours } = unitLock("capture");
