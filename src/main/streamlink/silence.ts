/** Whether a watched port's detector is on: another program may have switched it off. */

import type { PerPort, PortIndex } from "../../core/shared/ports.ts";
import { insist } from "../capture/refusals.ts";
import * as device from "../device/index.ts";
import type { UnitEntry } from "../devicehost/entry.ts";

export interface DetectorsHeard {
  /** Per port what the unit last said of its detector. */
  readonly on: PerPort<boolean>;
  /** When the port told a second, or the unit said that it does. */
  readonly at: PerPort<number>;
}

const SILENT_MS = 3000;

/**
 * A detector at work tells every second, so the unit is asked only about one that falls silent or
 * speaks up again. A second alone proves nothing: the last one arrives after the switch.
 */
export function isDetecting(
  entry: Pick<UnitEntry, "device" | "detectorsHeard">,
  port: PortIndex,
  tells: boolean,
): boolean {
  const now = performance.now();
  entry.detectorsHeard ??= { on: [true, true], at: [now, now] };
  const { on, at } = entry.detectorsHeard;
  const isInDoubt = on[port] ? !tells && now - at[port] >= SILENT_MS : tells;
  if (isInDoubt) {
    on[port] = insist(() => device.microburst(entry.device, port, false))?.enabled ?? on[port];
  }
  if (tells || isInDoubt) at[port] = now;
  return on[port];
}
