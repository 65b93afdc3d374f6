/**
 * Keeps what the user asked of each port's microburst detector. The unit's firmware turns both
 * detectors on whenever its function mask is written and whenever a data path starts, so the choice
 * is put back after every such event, also when the unit comes back after a drop-out.
 */

import { unitNotes } from "../core/basics/unitnotes.ts";
import { forgetDetectors, notedDetector } from "../core/detectornotes.ts";
import { hasHandle, isCaptured } from "../core/memcapture.ts";
import type { HostOperation, HostOperations } from "../core/shared/bridge.ts";
import type { DetectorChoice, DetectorStatus } from "../core/shared/microburst.ts";
import { BOTH, type PerPort, type PortIndex } from "../core/shared/ports.ts";
import { insist } from "./capture/refusals.ts";
import * as device from "./device/index.ts";
import type { UnitEntry } from "./devicehost/entry.ts";

type Unit = Pick<UnitEntry, "device" | "info" | "features" | "ddHandle" | "ownCapture">;

// Functions in the unit's mask; the other bits belong to others.
const STATISTICS = 0x01;
const DETECTORS = 0x02;

/** The choice per unit, by its MAC: it outlives the unit's entry. */
const wanted = new Map<string, PerPort<boolean>>();

/** What `kelvane-cmd` has set since is the newest. */
const renewed = (mac: string | null, [a, b]: PerPort<boolean>): PerPort<boolean> => [
  notedDetector(mac, 0) ?? a,
  notedDetector(mac, 1) ?? b,
];

function wantedOf({ info: { mac } }: Unit): PerPort<boolean> | undefined {
  const choice = mac === null ? undefined : wanted.get(mac);
  return choice && renewed(mac, choice);
}

export function stateOf(unit: Unit): DetectorChoice {
  const found = unit.features?.microburst ?? [false, false];
  unit.features = { microburst: wantedOf(unit) ?? renewed(unit.info.mac, found) };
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
  const { mac } = unit.info;
  const known = stateOf(unit).microburst;
  const choice: PerPort<boolean> = port
    ? [asUsed(unit, 0) ?? known[0], Boolean(on)]
    : [Boolean(on), asUsed(unit, 1) ?? known[1]];

  if (on) device.featureMask(unit.device, DETECTORS);
  const taken = BOTH.map((each) => turn(unit, each, choice[each]))[port ? 1 : 0] === true;
  if (taken) {
    unit.features = { microburst: choice };
    if (mac !== null) wanted.set(mac, choice);
    forgetDetectors(mac);
  }
  const state = stateOf(unit);
  if (!state.microburst.includes(true) && !isRecording(unit)) {
    device.featureMask(unit.device, 0, DETECTORS);
  }
  return taken && state;
}

/**
 * Whether the port that was not clicked is on, where a capture may record its bursts or a script has
 * set it: that goes on. Elsewhere the choice counts, since the unit turns on both.
 */
function asUsed(unit: Unit, port: PortIndex): boolean | undefined {
  const { mac } = unit.info;
  // Such a port is on for the records alone.
  if (isRecording(unit) && lentPorts(unit).includes(port)) return undefined;
  const isUsed =
    notedDetector(mac, port) !== null ||
    (hasHandle(unit.ddHandle) && isCaptured(mac, unit.ddHandle));
  return isUsed ? isOn(unit, port) : undefined;
}

/** Undefined when the unit does not say. */
const isOn = ({ device: unit }: Unit, port: PortIndex): boolean | undefined =>
  insist(() => device.microburst(unit, port, false))?.enabled;

/** One whose bursts a capture's files are to hold goes on until the capture ends. */
function turn(unit: Unit, port: PortIndex, on: boolean): boolean {
  if (!on && isRecording(unit)) {
    lend(unit, [port]);
    return true;
  }
  const taken = device.microburstEnable(unit.device, port, on);
  const ports = lentPorts(unit);
  // Somebody has chosen it: it outlives the capture, also one that is killed.
  if (taken && on && ports.includes(port)) {
    lent.leave(unit.info.mac, { ports: ports.filter((each) => each !== port) });
  }
  return taken;
}

const isRecording = ({ ownCapture }: Unit) => ownCapture?.mbOn === true;

/** Looks at a unit just found: nothing is turned on that nobody asked for. */
export function quiet(unit: Unit): DetectorChoice {
  const choice = wantedOf(unit);
  // A unit that started anew holds the detectors in reset.
  setFunctions(unit, choice?.includes(true) ? DETECTORS : 0, STATISTICS);
  const isLent = (port: PortIndex) =>
    lentPorts(unit).includes(port) && notedDetector(unit.info.mac, port) !== true;
  const isFound = (port: PortIndex) => !isLent(port) && isOn(unit, port) === true;
  const found: PerPort<boolean> = [isFound(0), isFound(1)];
  for (const port of choice ? BOTH : []) {
    if (choice && found[port] !== choice[port]) turn(unit, port, choice[port]);
  }
  if (!choice) forgetDetectors(unit.info.mac); // the unit may have started anew since
  unit.features = { microburst: choice ?? found };
  return unit.features;
}

/**
 * Raises and lowers functions of the unit, which turns both detectors on: one that was off, or was
 * chosen to be, is off afterwards.
 */
export function setFunctions(unit: Unit, raise: number, lower = 0): boolean {
  const mask = device.fpgaPeek(unit.device, device.REG.FEATURES)?.[0];
  if (mask === undefined) return false;
  if ((raise & ~mask) === 0 && (lower & mask) === 0) return true;
  const choice = wantedOf(unit);
  const off = BOTH.filter((port) => choice?.[port] === false || isOn(unit, port) === false);
  if (!device.featureMask(unit.device, raise, lower)) return false;
  for (const port of off) turn(unit, port, false);
  return true;
}

/** The detectors that run for a capture's records alone: nobody has chosen them, whoever finds them on. */
const lent = unitNotes<{ readonly ports: readonly PortIndex[] }>("lent-detectors");

export const lentPorts = ({ info }: Unit): readonly PortIndex[] => lent.find(info.mac)?.ports ?? [];

/** Beside those that are noted already, such as of a capture that was killed. */
export function lend(unit: Unit, off: readonly PortIndex[]): void {
  const ports = BOTH.filter((port) => off.includes(port) || lentPorts(unit).includes(port));
  if (ports.length > 0) lent.leave(unit.info.mac, { ports });
}

/** Switches off what was lent, but for those that are watched by now. */
export function rest(unit: Unit): void {
  const { microburst } = stateOf(unit);
  for (const port of lentPorts(unit)) {
    if (!microburst[port]) turn(unit, port, false);
  }
  lent.remove(unit.info.mac);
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
  unit.features = { microburst: choice };
  return status;
}
