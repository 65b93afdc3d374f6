/** What a receiver needs before its eye can be swept, and how it gets its own settings back. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import {
  EQUALISERS_HELD,
  GAIN_BITS,
  GAINS,
  RECEIVERS,
} from "../../../../core/shared/scanregisters.ts";
import { pause } from "../../pause.ts";
import { FPGA, fpgaOf, type Scope, type ScopePort } from "./state.ts";
import { regardless, type UnitCalls } from "./unitcalls.ts";

const PMA_RSV2 = 0x082;
/** Power for the second sampler. */
const SAMPLER_POWER = 0x0020;
const ES_CTRL = 0x03d;
const SAMPLER_ON = 0x0300;

const READING_MS = 8000;
const LINK_MS = 25_000;

/**
 * The port's link has to be dropped for it once after the unit's FPGA was loaded. At 1 Gb/s the sampler
 * always has its power.
 */
export async function arm(scope: Scope, port: ScopePort, calls: UnitCalls): Promise<void> {
  const { index } = port;
  const oneGig = await speedOf(scope, index);
  if (!oneGig && !((await calls.drp(index, PMA_RSV2)) & SAMPLER_POWER)) {
    port.bouncing = true;
    try {
      await calls.powerSampler(index);
      await linkIsBack(scope, index);
    } finally {
      port.bouncing = false;
    }
  }
  await calls.drp(index, ES_CTRL, SAMPLER_ON);
  await pause(50);
}

async function speedOf({ ports, readings }: Scope, index: PortIndex): Promise<boolean> {
  const oneGig =
    ports[index].oneGig ??
    (await readings.next(({ speedMode }) => speedMode?.[index] ?? null, READING_MS));
  if (oneGig === null) throw new Error("arming sample timed out");
  return oneGig;
}

const linkIsBack = ({ readings }: Scope, index: PortIndex) =>
  readings.next(({ links, speedMode }) => {
    const up = index === 0 ? links?.a : links?.b;
    return (up && speedMode?.[index] === false) || null;
  }, LINK_MS);

/** Less closes the eye, more fills the sampler's range. */
const REFERENCE_GAIN = 6;
const SETTLE_MS = 800;

/**
 * Holds both ports' equalisers at one setting, which puts all eyes on one scale. Answers how to let
 * them adapt again.
 */
export async function holdEqualisers(scope: Scope, calls: UnitCalls): Promise<() => Promise<void>> {
  scope.equalisersHeld = false;
  if (fpgaOf(scope) < FPGA.EQUALISERS) return async () => {};
  const changed: { port: PortIndex; address: number; word: number }[] = [];
  let held: number | null = null;

  async function release(): Promise<void> {
    if (held !== null) {
      await regardless(calls.setBits(RECEIVERS, EQUALISERS_HELD, held, "eq release"));
    }
    for (const { port, address, word } of changed) {
      await regardless(calls.drp(port, address, word));
    }
  }

  try {
    for (const port of [0, 1] as const) {
      for (const address of GAINS) {
        const word = await calls.drp(port, address);
        changed.push({ port, address, word });
        await calls.drp(port, address, (word & ~GAIN_BITS) | (REFERENCE_GAIN << 4));
      }
    }
    held = await calls.setBits(RECEIVERS, EQUALISERS_HELD, EQUALISERS_HELD, "eq hold");
    await pause(SETTLE_MS);
    scope.equalisersHeld = true;
  } catch {
    await release(); // an eye on a scale of its own is better than none
    return async () => {};
  }
  return release;
}
