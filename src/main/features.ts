/**
 * Keeps what the user asked of each port's microburst detector. The unit's firmware turns both
 * detectors on whenever its function mask is written and whenever a data path starts, so the choice
 * is put back after every such event, also when the unit comes back after a drop-out.
 */

import type { HostOperation, HostOperations } from "../core/shared/bridge.ts";
import type { DetectorChoice, DetectorStatus } from "../core/shared/microburst.ts";
import { BOTH, type PerPort } from "../core/shared/ports.ts";
import * as device from "./device/index.ts";
import type { UnitEntry } from "./devicehost/entry.ts";

type Unit = Pick<UnitEntry, "device" | "info" | "features">;

// Functions in the unit's mask; the other bits belong to others.
const STATISTICS = 0x01;
const DETECTORS = 0x02;

/** The choice per unit, by its MAC: it outlives the unit's entry. */
const wanted = new Map<string, PerPort<boolean>>();

function wantedOf(unit: Unit): PerPort<boolean> | undefined {
  return unit.info.mac === null ? undefined : wanted.get(unit.info.mac);
}

export function stateOf(unit: Unit): DetectorChoice {
  unit.features ??= { microburst: [false, false] };
  return unit.features;
}

/** The features by the names that the window gives them. */
const FEATURES = { microburst: setDetector } satisfies HostOperations<"feat", Unit>;

/** Throws for a feature that no unit has. */
export const set: HostOperation<"featureSet", Unit> = (unit, feature, port, on) => {
  if (!Object.hasOwn(FEATURES, feature)) throw new Error(`unknown feature ${feature}`);
  return FEATURES[feature as keyof typeof FEATURES](unit, port, on);
};

/** False when the unit refuses: then all stays as it was. */
function setDetector(unit: Unit, port: number, on: boolean): DetectorChoice | false {
  const state = stateOf(unit);
  const [a, b] = state.microburst;
  const choice: PerPort<boolean> = port ? [a, Boolean(on)] : [Boolean(on), b];

  if (on) device.featureMask(unit.device, DETECTORS);
  const taken = switchBoth(unit, choice)[port ? 1 : 0];
  if (taken) {
    state.microburst = choice;
    if (unit.info.mac !== null) wanted.set(unit.info.mac, [...choice]);
  }
  if (!state.microburst.includes(true)) device.featureMask(unit.device, 0, DETECTORS);
  return taken && state;
}

const switchBoth = ({ device: unit }: Unit, [a, b]: PerPort<boolean>): PerPort<boolean> => [
  device.microburstEnable(unit, 0, a),
  device.microburstEnable(unit, 1, b),
];

/** Looks at a unit just found: nothing is turned on that nobody asked for. */
export function quiet(unit: Unit): DetectorChoice {
  const choice = wantedOf(unit);
  // A unit that started anew holds the detectors in reset.
  device.featureMask(unit.device, choice?.includes(true) ? DETECTORS : 0, STATISTICS);
  const found = BOTH.map((port) => device.microburst(unit.device, port, false)?.enabled ?? false);
  for (const [port, on] of choice?.entries() ?? []) {
    if (found[port] !== on) device.microburstEnable(unit.device, port, on);
  }
  const [a = false, b = false] = choice ?? found;
  unit.features = { microburst: [a, b] };
  return unit.features;
}

/** Puts the choice back after the unit has turned both detectors on. */
export function restore(unit: Unit): void {
  for (const [port, on] of wantedOf(unit)?.entries() ?? []) {
    if (!on) device.microburstEnable(unit.device, port, false);
  }
}

/** Puts the choice back where the unit has changed it, and corrects the status to match. */
export function reconcile(
  unit: Unit,
  status: PerPort<DetectorStatus | null>,
): PerPort<DetectorStatus | null> {
  const choice = wantedOf(unit);
  if (!choice) return status;
  for (const [port, on] of choice.entries()) {
    const found = status[port];
    if (!found || found.enabled === on) continue;
    if (device.microburstEnable(unit.device, port, on)) found.enabled = on;
  }
  unit.features = { microburst: [...choice] };
  return status;
}
