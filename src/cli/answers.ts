/** The forms of an answer about a unit. */

import * as testlock from "../core/basics/testlock.ts";
import { isCaptured } from "../core/memcapture.ts";
import { BEING_WRITTEN } from "../core/shared/devices.ts";
import { RESULT } from "../core/shared/results.ts";
import { insist, wasRefused } from "../main/capture/refusals.ts";
import * as capture from "../main/capture.ts";
import { die } from "./args.ts";
import type { Answer } from "./command.ts";
import { runsGenerator, type UnitDescription } from "./units.ts";

/** How every text about a unit opens. */
export function unitLine({ name, mac }: UnitDescription): string {
  return mac === null ? name : `${name} ${mac}`;
}

/** How every record about a unit opens. */
export function unitRecord({ name, mac }: UnitDescription): { device: string; mac: string | null } {
  return { device: name, mac };
}

/** An answer that fits on the unit's own line. */
export function brief(unit: UnitDescription, what: string, facts: object): Answer {
  return { record: { ...unitRecord(unit), ...facts }, text: [`${unitLine(unit)}: ${what}`] };
}

/** An answer of several lines below the unit's. */
export function report(unit: UnitDescription, lines: readonly string[], facts: object): Answer {
  return { record: { ...unitRecord(unit), ...facts }, text: [unitLine(unit), ...lines] };
}

const GONE = "the device went away";

/** What explains any failure of a unit; undefined when it is there to be asked. */
export function obstacleOf({ handle, mac }: UnitDescription): string | undefined {
  const isHeldBack = capture.lastCode() === RESULT.AGAIN;
  if (!capture.deviceIds().includes(handle)) return GONE;
  if (capture.flashWriter(handle)) return BEING_WRITTEN;
  return isHeldBack && testlock.heldElsewhere(mac) ? testlock.RUNS_ALREADY : undefined;
}

/** The unit has no such thing. */
export function refuse(unit: UnitDescription, noun: string): Answer {
  const obstacle = obstacleOf(unit);
  if (obstacle) return failed(unit, obstacle);
  // One that does not say what it can do would seem to have nothing.
  if (capture.capabilities(unit.handle) === 0n) {
    return failed(unit, "the device did not answer for its capabilities");
  }
  const reason = `this device has no ${noun}`;
  return { ...brief(unit, reason, { supported: false, reason }), failed: true };
}

/** The unit could and did not. */
export function failed(unit: UnitDescription, what: string): Answer {
  const error = obstacleOf(unit) ?? what;
  return { ...brief(unit, `Failed: ${error}`, { ok: false, error }), failed: true };
}

/** For what would spoil the rest of a capture's file: null while nobody captures. */
export function duringCapture(unit: UnitDescription): Answer | null {
  const why =
    "a capture is running, whose file says at its start whether frames have a preamble and an FCS - stop it first";
  // A unit that does not tell its MAC or its capture would count as free.
  if (unit.mac === null) return unanswered(unit, " for its MAC");
  const ask = () => capture.captureState(unit.handle);
  const toDisk = told(unit, "its capture", ask)?.kind === "disk";
  return toDisk || isCaptured(unit.mac, unit.handle) ? failed(unit, why) : null;
}

/**
 * The call just made brought nothing. Only the library knows whether the unit has no such thing or
 * refused, so this stands right behind the call.
 */
export function undone(unit: UnitDescription, noun: string): Answer {
  const refusal = refusalText();
  return refusal ? failed(unit, refusal) : refuse(unit, noun);
}

/** The same of a call that only the capture firmware knows. */
export function undoneInCapture(unit: UnitDescription, noun: string): Answer {
  const refusal = refusalText();
  if (refusal) return failed(unit, refusal);
  return runsGenerator(unit) ? failed(unit, GENERATOR_FIRMWARE) : refuse(unit, noun);
}

export const GENERATOR_FIRMWARE = "the unit runs the generator firmware";

/** How the call just made was refused; undefined when unit, driver or library know no such call. */
export function refusalText(): string | undefined {
  const code = capture.lastCode() ?? RESULT.UNSUPPORTED;
  if (code === RESULT.NO_DEVICE) return GONE;
  const isUnknown = code >= 0 || code === RESULT.UNSUPPORTED || code === RESULT.NOT_IMPLEMENTED;
  return isUnknown ? undefined : `the device refused it (code ${code})`;
}

/**
 * What the unit answers when it is asked again while it refuses. A refusal that stands ends the run: what
 * depends on it must not go by a guess. Null is for good: the unit has no such thing.
 */
export function told<Value>(
  unit: UnitDescription,
  what: string,
  ask: () => Value | null,
): Value | null {
  const answer = insist(ask);
  return answer === null && wasRefused() ? unanswered(unit, ` for ${what}`) : answer;
}

/** Ends the run: without this answer of the unit there is nothing to tell. */
export function unanswered(unit: UnitDescription, question = ""): never {
  return die(obstacleOf(unit) ?? `the device did not answer${question}`);
}
