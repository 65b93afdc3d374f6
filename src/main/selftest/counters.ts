import { setTimeout as sleep } from "node:timers/promises";
import { BANK_SIZE, PORT_SLOTS, type PortSlots } from "../../core/shared/counters.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";

export type Bank = readonly number[];

export const readCounters = ({ dev }: SelfTest): Bank | null =>
  device.counters(dev)?.counters ?? null;

/** For tests that come to nothing without. */
export function answered(bank: Bank | null): Bank {
  if (!bank) throw new Error("the device did not answer for its counters");
  return bank;
}

/** By how much both ports together have counted up in one of their slots. */
export const grownBy = (before: Bank, after: Bank, slot: keyof PortSlots): number =>
  PORT_SLOTS.reduce((sum, at) => sum + (after[at[slot]] ?? 0) - (before[at[slot]] ?? 0), 0);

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
    await sleep(EVERY_MS);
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
