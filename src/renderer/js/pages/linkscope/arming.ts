/** What a receiver needs before its eye can be swept, and how it gets its own settings back. */

import {
  EQUALISERS_HELD,
  GAIN_BITS,
  GAINS,
  RECEIVERS,
} from "../../../../core/shared/scanregisters.ts";
import { pause } from "../../pause.ts";
import type { PortIndex } from "../../ui.ts";
import { FPGA, fpgaOf, type Scope, type ScopePort } from "./state.ts";
import { regardless, type UnitCalls } from "./unitcalls.ts";

const PMA_RSV2 = 0x082;
/** Power for the second sampler. It takes effect at the next change of speed. */
const SAMPLER_POWER = 0x0020;
const ES_CTRL = 0x03d;
const SAMPLER_ON = 0x0300;

const OTHER_SPEED_MS = 2500;
const READING_MS = 8000;
const LINK_MS = 25_000;
const RESTORE_TRIES = 3;

const CAPTURED =
  "the first scan since the unit started drops the port's link - stop the capture that is running first";

/**
 * Answers whether the port's link had to be dropped for it, which is so once after the unit's FPGA was
 * loaded. At 1 Gb/s the sampler always has its power.
 */
export async function arm(scope: Scope, port: ScopePort, calls: UnitCalls): Promise<boolean> {
  const { index } = port;
  const oneGig = await speedOf(scope, index);
  const word = oneGig ? SAMPLER_POWER : await calls.drp(index, PMA_RSV2);
  const powered = (word & SAMPLER_POWER) !== 0;
  if (!powered) {
    if (await isCaptured(scope, calls)) throw new Error(CAPTURED);
    await calls.drp(index, PMA_RSV2, word | SAMPLER_POWER);
    port.bouncing = true;
    try {
      await bounce(scope, index, calls);
    } catch (failure) {
      // else the next scan would take the power for on, and see nothing but errors
      await regardless(calls.drp(index, PMA_RSV2, word));
      throw failure;
    } finally {
      port.bouncing = false;
    }
  }
  await calls.drp(index, ES_CTRL, SAMPLER_ON);
  await pause(50);
  return !powered;
}

/** Somebody would miss the frames of a link that drops: a capture, or a stability bench. */
async function isCaptured({ readings }: Scope, calls: UnitCalls): Promise<boolean> {
  const captures = await readings.next(
    ({ capture, captureState: { kind, orphan } = { kind: "none", orphan: false } }) =>
      !!capture?.running || (kind !== "none" && !orphan),
    READING_MS,
  );
  return captures || !!(await calls.bench())?.config.capture;
}

async function speedOf({ ports, readings }: Scope, index: PortIndex): Promise<boolean> {
  const oneGig =
    ports[index].oneGig ??
    (await readings.next(({ speedMode }) => speedMode?.[index] ?? null, READING_MS));
  if (oneGig === null) throw new Error("arming sample timed out");
  return oneGig;
}

/** To 1 Gb/s and back: the change resets the transceiver. */
async function bounce({ readings }: Scope, index: PortIndex, calls: UnitCalls): Promise<void> {
  const left = await calls.setSpeed(index, true).catch(() => null);
  if (left === true) await pause(OTHER_SPEED_MS);
  await restoreSpeed(index, calls);
  if (left !== true) throw new Error("the device refused the speed change");
  await readings.next(({ links, speedMode }) => {
    const up = index === 0 ? links?.a : links?.b;
    return (up && speedMode?.[index] === false) || null;
  }, LINK_MS);
}

/** A link left at the wrong speed would stay down. */
async function restoreSpeed(index: PortIndex, calls: UnitCalls): Promise<void> {
  for (let tries = 1; ; tries++) {
    const restored = await calls.setSpeed(index, false).catch(() => null);
    if (restored === true) return;
    if (tries === RESTORE_TRIES) {
      throw new Error("the device did not take its speed back - set it on the Ports page");
    }
    await pause(1000);
  }
}

/** Less closes the eye, more fills the sampler's range. */
const REFERENCE_GAIN = 6;
const SETTLE_MS = 800;

/**
 * Holds both ports' equalisers at one setting, which puts all eyes on one scale. Answers how to let
 * them adapt again.
 */
export async function holdEqualisers(scope: Scope, calls: UnitCalls): Promise<() => Promise<void>> {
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
  } catch {
    await release(); // an eye on a scale of its own is better than none
    return async () => {};
  }
  return release;
}
