/**
 * A unit's counters with the time they belong to. A 10 Gb/s unit renews them once a second, at a
 * moment of its own that newer bitstreams tell; the other units count live.
 */

import { isTested } from "../../core/basics/testlock.ts";
import type { Reading } from "../../core/shared/reading.ts";
import * as device from "../device/index.ts";
import { isLeftAlone } from "./backoff.ts";
import type { UnitEntry } from "./entry.ts";
import { firstLook, nextLook } from "./renewals.ts";

export function readCounters(entry: UnitEntry, reading: Reading): void {
  const { tenG, fpga } = entry.info;
  const isStamped = tenG && (fpga ?? 0) >= FPGA_STAMP;
  const bank = isStamped ? readStamped(entry, reading) : device.counters(entry.device);
  reading.counters = bank?.counters ?? null;
  reading.countersAt = CLOCK_START + performance.now();
  if (!bank) return;
  reading.dropped = bank.dropped;
  if (!tenG || isStamped) return;
  reading.countersAt = followRenewals(entry, bank.counters);
  lookBetween(entry);
}

/** The unit's own time of the last renewal, from this bitstream on. */
const FPGA_STAMP = 469;
const REG_STAMP = 0x3248;

/** Only a unit whose reads take half a second each is renewed between every two of them. */
const TRIES = 3;

/** Counters that were renewed after the stamp was read, or before it was, do not belong to it. */
function readStamped({ device: unit }: UnitEntry, reading: Reading): device.CounterBank | null {
  let stamp = stampOf(unit);
  let bank: device.CounterBank | null = null;
  for (let tries = 0; tries < TRIES; tries++) {
    bank = device.counters(unit);
    const after = stampOf(unit);
    if (after === stamp) {
      if (stamp !== null) reading.countersStamp = Number(stamp);
      break;
    }
    stamp = after;
  }
  return bank;
}

function stampOf(unit: device.Device): bigint | null {
  const bytes = device.fpgaPeek(unit, REG_STAMP, 8);
  return bytes?.length === 8 ? Buffer.from(bytes).readBigUInt64LE() : null;
}

/**
 * Two looks less than a second apart tell each renewal, also where each waits for a round of readings.
 * The first comes half way to the next reading, the others while that is late: with many units, by seconds.
 */
const LOOK_MS = 500;
const MOST_LOOKS = 8;

const nextLooks = new WeakMap<UnitEntry, NodeJS.Timeout>();

function lookBetween(entry: UnitEntry, looks = MOST_LOOKS): void {
  clearTimeout(nextLooks.get(entry));
  if (looks === 0) return;
  const look = () => {
    // Each read would cost the test's capture frames.
    if (isTested(entry.info.mac)) return;
    const bank = isLeftAlone(entry) ? null : device.counters(entry.device);
    if (bank) followRenewals(entry, bank.counters);
    lookBetween(entry, looks - 1);
  };
  nextLooks.set(entry, setTimeout(look, LOOK_MS).unref());
}

/** The epoch's time of the clock that is never set, and that tells fractions of a ms. */
const CLOCK_START = Date.now() - performance.now();

/** The time of the last renewal, ms since the epoch: whole seconds lie between any two. */
function followRenewals(entry: UnitEntry, counters: readonly number[]): number {
  const now = performance.now();
  entry.renewals = entry.renewals
    ? nextLook(entry.renewals, counters, now)
    : firstLook(counters, now);
  return Math.round(CLOCK_START + entry.renewals.countedAt);
}
