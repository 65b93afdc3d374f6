/** Whether the 10 Gb/s receivers stay locked, and what errors their PCS counts. */

import { setTimeout as sleep } from "node:timers/promises";
import { FPGA_PCS } from "../../core/shared/bitstreams.ts";
import type { PerPort } from "../../core/shared/ports.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";
import { samplesOf } from "./samples.ts";
import { waitLink } from "./speed.ts";
import type { TestRun } from "./testrun.ts";

const REGISTER = 0x0161;
/**
 * One lock byte, then two counters of two bytes each, fetched in a single read so that they belong
 * to the same moment as nearly as possible.
 */
const LENGTH = 5;

export interface PcsReading {
  readonly locked: PerPort<boolean>;
  /** Counts of 16 bits. */
  readonly errors: PerPort<number>;
}

/**
 * Null stands both for a build too old to have the registers and for a read that failed or came
 * back short. Callers can't tell these apart.
 */
export function readPcs({ entry, dev }: SelfTest): PcsReading | null {
  if ((entry.info.fpga ?? 0) < FPGA_PCS) return null;
  const bytes = device.fpgaPeek(dev, REGISTER, LENGTH);
  if (bytes?.length !== LENGTH) return null;
  // Bit 0 of the first byte is port A's lock and bit 1 port B's; the counters follow low byte
  // first. Bytes 3, 2, 0, 0, 1 mean both locked, 2 errors on A and 256 on B.
  const [lock = 0, ...counts] = bytes;
  const errors = Buffer.from(counts);
  return {
    locked: [(lock & 1) !== 0, (lock & 2) !== 0],
    errors: [errors.readUInt16LE(0), errors.readUInt16LE(2)],
  };
}

export const bothLocked = ({ locked }: PcsReading): boolean => locked.every(Boolean);

/** The errors that each port has counted since. */
export const errorsSince = (before: PcsReading, after: PcsReading): PerPort<number> => [
  (after.errors[0] - before.errors[0]) & 0xffff,
  (after.errors[1] - before.errors[1]) & 0xffff,
];

/** What a link that has just come up does is not judged. */
const SETTLED_MS = 1000;

export async function tPcs(test: SelfTest, r: TestRun): Promise<void> {
  await waitLink(test);
  await sleep(SETTLED_MS);
  // This reading is the baseline for the error count, so it has to come after the wait: errors
  // from the link coming up are then already in it and cancel out.
  const first = readPcs(test);
  r.check(wording("the PCS registers answer"), first !== null);
  if (!first) return;

  const samples = await samplesOf(test, { forMs: 5000, everyMs: 250 }, () => readPcs(test));
  const unlocked = samples.filter((sample) => !bothLocked(sample)).length;
  r.note(wording("lock samples"), `${samples.length}, ${unlocked} with a receiver unlocked`);
  const last = readPcs(test);
  const [a, b] = first.locked.map((locked) => (locked ? "locked" : "unlocked"));
  r.note(wording("CDR lock"), `A ${a}, B ${b}`);
  const share = `${unlocked} of ${samples.length} samples`;
  r.check(
    wording("both receivers stay locked"),
    unlocked === 0,
    `${share} with a receiver unlocked`,
  );
  // Without a closing reading there is nothing to subtract from. The lock verdict above stands,
  // and the test ends without a headline.
  if (!last) return;

  // The difference is taken modulo 65536, so a counter that wrapped once still comes out right:
  // from 65530 to 4 is 10 errors.
  const [errorsA, errorsB] = errorsSince(first, last);
  const errors = `A ${errorsA}, B ${errorsB}`;
  r.note(wording("PCS errors over 5 s"), errors);
  r.check(wording("no PCS errors accumulate"), errorsA + errorsB === 0, errors);
  r.headline(
    unlocked === 0
      ? `both receivers locked, ${errorsA + errorsB} PCS errors`
      : `a receiver unlocked in ${share}`,
  );
}
