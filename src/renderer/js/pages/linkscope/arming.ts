/** What a receiver needs before its eye can be swept, and how it gets its own settings back. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import { PMA_RSV2, SAMPLER_POWER } from "../../../../core/shared/scanregisters.ts";
import { pause } from "../../pause.ts";
import { stopScan } from "./session.ts";
import { FPGA, fpgaOf, type Scope, type ScopePort } from "./state.ts";
import { regardless, type UnitCalls } from "./unitcalls.ts";

const ES_CTRL = 0x03d;
const SAMPLER_ON = 0x0300;

const READING_MS = 8000;
const LINK_MS = 25_000;

/**
 * The port's link has to be dropped for it once after the unit's FPGA was loaded. At 1 Gb/s the sampler
 * always has its power. False when the user keeps the link, which ends the scan.
 */
export async function arm(scope: Scope, port: ScopePort, calls: UnitCalls): Promise<boolean> {
  const { index } = port;
  const oneGig = await speedOf(scope, index);
  if (!oneGig && !((await calls.drp(index, PMA_RSV2)) & SAMPLER_POWER)) {
    if ((await joinsLink(scope, calls)) && !(await scope.view.mayDropLink(port))) {
      stopScan(scope, port);
      return false;
    }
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
  return true;
}

/** Whether two devices may have their link through the unit. */
async function joinsLink({ readings }: Scope, calls: UnitCalls): Promise<boolean> {
  const features = await calls.features();
  if (features) return features.InlineMode === 1;
  return (await readings.next(({ inline }) => inline ?? null, READING_MS)) !== false;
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

const SETTLE_MS = 800;

/**
 * Puts all eyes on one scale, of both ports and of two scans. Answers how to let the equalisers adapt
 * again.
 */
export async function holdEqualisers(scope: Scope, calls: UnitCalls): Promise<() => Promise<void>> {
  scope.equalisersHeld = false;
  if (fpgaOf(scope) < FPGA.EQUALISERS) return async () => {};
  // An eye on a scale of its own is better than none.
  const held = await calls.holdEqualisers(true).catch(() => null);
  if (held === false) return async () => {};
  if (held) await pause(SETTLE_MS);
  scope.equalisersHeld = held === true;
  return () => regardless(calls.holdEqualisers(false));
}
