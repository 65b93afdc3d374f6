/** The rate that a port's microburst detector measures against. */

import type { PerPort, PortIndex } from "../../core/shared/ports.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import type { UnitEntry } from "../devicehost/entry.ts";

/** Per port the last answer, and when it was asked for. */
export interface DetectorRates {
  readonly isGigabit: PerPort<boolean | undefined>;
  readonly askedAt: PerPort<number>;
}

const RATE_KEPT_MS = 2000;

/**
 * True at 1 Gb/s, false at 10 Gb/s, undefined where the unit has no such control. It changes only
 * when someone sets it or the port's speed, so the answer is kept until the host sees that.
 */
export function detectorRate(
  entry: Pick<UnitEntry, "info" | "detectorRates">,
  port: PortIndex,
): boolean | undefined {
  entry.detectorRates ??= { isGigabit: [undefined, undefined], askedAt: [-Infinity, -Infinity] };
  const { isGigabit, askedAt } = entry.detectorRates;
  const now = performance.now();
  if (now - askedAt[port] > RATE_KEPT_MS) {
    askedAt[port] = now;
    isGigabit[port] = insist(() => capture.microburstGetRate(entry.info.id, port))?.is1g;
  }
  return isGigabit[port];
}
