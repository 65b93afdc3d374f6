/**
 * Starts, stops and follows the units' captures to disk. From an accepted start or stop until the
 * first later reading a unit counts as doing what it was asked: a short capture may be over by then.
 */

import type { CaptureConfig } from "../../../core/shared/captureconfig.ts";
import type { Reading } from "../../../core/shared/reading.ts";
import { RESULT } from "../../../core/shared/results.ts";
import type { DeviceRecord } from "../types.ts";
import { unitKey } from "../ui/units.ts";
import { begin } from "./start.ts";

/** How long a start or stop may take to show in a reading. */
const SEEN_WITHIN_MS = 5000;

interface Turn {
  readonly to: boolean;
  /** ms since the epoch; null while the unit is being asked. */
  answered: number | null;
}

/** By the unit's key: one that was just plugged in anew may be listed anew before it answers. */
const turns = new Map<string, Turn>();

/**
 * Units whose capture nobody has seen end, or only by their leaving: the status of one that is
 * pulled out cannot be read, or tells just that before the unit leaves the list.
 */
const unended = new WeakSet<DeviceRecord>();

/** Units whose capture to disk is another program's. */
const others = new WeakSet<DeviceRecord>();

/** Units whose capture was asked to stop, until a reading tells of its end. */
const stopped = new WeakSet<DeviceRecord>();

/** Units whose last capture came to the end that its settings gave it, until their page knows. */
const finished = new WeakSet<DeviceRecord>();

/** What each unit's Capture page does before a capture, however that is started. */
const preparations = new WeakMap<DeviceRecord, () => Promise<boolean>>();

/** Why a unit's last capture was refused or broke off, until something newer is known. */
const failures = new Map<string, string>();

export const captureFailure = (unit: DeviceRecord): string | null =>
  failures.get(unitKey(unit)) ?? null;

/** Before each capture `prepare` answers whether the unit took the slice length of its page. */
export function beforeCapture(unit: DeviceRecord, prepare: () => Promise<boolean>): void {
  preparations.set(unit, prepare);
}

/** The Manager's own capture runs on the unit. */
export const capturesHere = ({ running, elsewhere, fpgaKind }: DeviceRecord): boolean =>
  running && !elsewhere && fpgaKind !== "generator";

/** The capture to disk that runs on the unit was begun by another program. */
export const isOthersCapture = (unit: DeviceRecord): boolean =>
  capturesHere(unit) && others.has(unit);

/** Another program captures the unit's frames, or copies them while the Manager captures none. */
export const isHeldElsewhere = ({ running, elsewhere, mirrored }: DeviceRecord): boolean =>
  elsewhere || (mirrored && !running);

/** A start or stop is under way: asked for, and not yet seen in a reading. */
export function isTurning(unit: DeviceRecord): boolean {
  const turn = turns.get(unitKey(unit));
  return turn !== undefined && (turn.answered ?? Date.now()) + SEEN_WITHIN_MS > Date.now();
}

export function startCapture(
  unit: DeviceRecord,
  config: CaptureConfig,
  listed: readonly DeviceRecord[],
): Promise<void> {
  return turn(unit, true, async () => {
    const isPrepared = (await preparations.get(unit)?.()) ?? true;
    const refusal = isPrepared
      ? await begin(unit, config, listed)
      : "The device refused the slice length.";
    if (refusal !== null) failures.set(unitKey(unit), refusal);
    return refusal === null;
  });
}

export function stopCapture(unit: DeviceRecord): Promise<void> {
  // its end often comes before the answer, and maybe only after the next start
  if (unended.has(unit) || turns.get(unitKey(unit))?.to) stopped.add(unit);
  return turn(
    unit,
    false,
    async () => (await kelvane.captureStop(unit.id).catch(() => null)) === true,
  );
}

async function turn(unit: DeviceRecord, to: boolean, ask: () => Promise<boolean>): Promise<void> {
  if (turns.get(unitKey(unit))?.to === to && isTurning(unit)) return;
  const mine: Turn = { to, answered: null };
  turns.set(unitKey(unit), mine);
  failures.delete(unitKey(unit));
  try {
    if (!(await ask())) return;
    mine.answered = Date.now();
    unit.running = to;
    unit.elsewhere = false;
    others.delete(unit);
    if (to) unended.add(unit);
    else unended.delete(unit);
  } finally {
    if (mine.answered === null && turns.get(unitKey(unit)) === mine) turns.delete(unitKey(unit));
  }
}

/** Whether the unit captures, and for whom, by a reading of it. */
export function learnCapture(unit: DeviceRecord, reading: Reading): void {
  const { at, capture, captureState, captureEnds = [], othersCapture = false } = reading;
  for (const { failure } of captureEnds) {
    if (failure) failures.set(unitKey(unit), failure);
    const byItself = !stopped.delete(unit) && !others.has(unit);
    if (byItself && !failure) finished.add(unit);
    else finished.delete(unit);
  }
  unit.mirrored = captureState?.mirrored ?? unit.mirrored;
  if (!capture) return; // what was not answered changes nothing
  const mine = capture.running;
  const turn = turns.get(unitKey(unit));
  if (turn?.answered) {
    const older = mine !== turn.to && at < turn.answered;
    if (older && isTurning(unit)) return;
    turns.delete(unitKey(unit));
  }
  if (mine && !turn) stopped.delete(unit); // it runs on: the stop was refused
  if (mine) unended.add(unit);
  else if (capture.error !== RESULT.NO_DEVICE) unended.delete(unit);
  if (othersCapture) others.add(unit);
  else others.delete(unit);
  const inMemory = captureState
    ? captureState.kind === "memory" && !captureState.orphan
    : unit.elsewhere;
  unit.elsewhere = !mine && inMemory;
  unit.running = mine || unit.elsewhere;
  if (unit.running) failures.delete(unitKey(unit));
}

/** Answers once that the unit's capture ended well, and that nobody had stopped it. */
export const hasFinished = (unit: DeviceRecord): boolean => !unit.running && finished.delete(unit);

const LOST = "The capture broke off: the Kelvane went away.";

/** The unit is no longer listed. Answers how that ended its capture; null when none ran. */
export function loseCapture(unit: DeviceRecord): string | null {
  if (!unended.has(unit)) return null;
  failures.set(unitKey(unit), LOST);
  return LOST;
}
