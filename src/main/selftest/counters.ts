import { BANK_SIZE, DROPPED_SLOT, PORT_SLOTS, type PortSlots } from "../../core/shared/counters.ts";
import { wording } from "../../core/shared/wording.ts";
import { insist } from "../capture/refusals.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";

export type Bank = readonly number[];

const countersOf = ({ dev }: SelfTest) => insist(() => device.counters(dev));

export const readCounters = (test: SelfTest): Bank | null => countersOf(test)?.counters ?? null;

export const droppedByDriver = (test: SelfTest): number => countersOf(test)?.dropped ?? 0;

/** For tests that come to nothing without. */
export function answered(bank: Bank | null): Bank {
  if (!bank) throw new Error(wording("the device did not answer for its counters"));
  return bank;
}

/** What the unit counted between two readings. */
export function counted(before: Bank, after: Bank) {
  const grown = (slot: number) => (after[slot] ?? 0) - (before[slot] ?? 0);
  const byPort = (slots: PortSlots) => ({
    valid: grown(slots.valid),
    crcErrors: grown(slots.crcErrors),
    bytes: grown(slots.bytes),
    under64: grown(slots.under64),
    over1518: grown(slots.over1518),
  });
  const [a, b] = PORT_SLOTS;
  return { a: byPort(a), b: byPort(b), dropped: grown(DROPPED_SLOT) };
}

const EVERY_MS = 300;
const AGREEMENTS = 4;
const TRIES = 16;

/**
 * The unit's counters once they stand still. They are refreshed about once a second, so two reads
 * that agree prove nothing.
 */
export async function settledCounters(test: SelfTest): Promise<Bank | null> {
  let bank = readCounters(test);
  let agreed = 0;
  for (let tries = 0; tries < TRIES && agreed < AGREEMENTS; tries++) {
    await test.wait(EVERY_MS);
    const next = readCounters(test);
    agreed = bank && next && agree(bank, next) ? agreed + 1 : 0;
    bank = next;
  }
  return bank;
}

/** In front of the ports' slots lies what goes on counting without traffic. */
function agree(one: Bank, other: Bank): boolean {
  for (let slot = PORT_SLOTS[0].valid; slot < BANK_SIZE; slot++) {
    if (one[slot] !== other[slot]) return false;
  }
  return true;
}
