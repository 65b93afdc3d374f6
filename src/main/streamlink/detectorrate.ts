/** The rate that a port's microburst detector measures against. */

import type { PerPort, PortIndex } from "../../core/shared/ports.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import type { UnitEntry } from "../devicehost/entry.ts";

/** Per port the last answer, and when it was asked for. */
export interface DetectorRates {
  readonly told: PerPort<capture.MicroburstRate | null>;
  readonly askedAt: PerPort<number>;
}

const RATE_KEPT_MS = 2000;

/**
 * Null where the unit has no such control. It changes only when someone sets it or the port's speed,
 * so the answer is kept until the host sees that.
 */
export function detectorRate(
  entry: Pick<UnitEntry, "info" | "detectorRates">,
  port: PortIndex,
): capture.MicroburstRate | null {
  entry.detectorRates ??= { told: [null, null], askedAt: [-Infinity, -Infinity] };
  const { told, askedAt } = entry.detectorRates;
  const now = performance.now();
  if (now - askedAt[port] > RATE_KEPT_MS) {
    askedAt[port] = now;
    told[port] = insist(() => capture.microburstGetRate(entry.info.id, port));
  }
  return told[port];
}
