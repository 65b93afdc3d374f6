/** The units attached, and the one a command acts on. */

import * as testlock from "../core/basics/testlock.ts";
import { capsOf } from "../core/caps.ts";
import { describe as describeDevice } from "../core/describe.ts";
import { BEING_WRITTEN } from "../core/shared/devices.ts";
import * as capture from "../main/capture.ts";
import { forgetTable, Manager } from "../main/device/index.ts";
import { modelOf } from "../main/device/models.ts";
import { die, MAC, numberOf, type Options, textOf } from "./args.ts";
import { pause, sleep } from "./ending.ts";

export interface UnitDescription {
  /** The unit's place in the library's list. */
  readonly index: number;
  /** The library's id of the unit, 0 like any other. */
  readonly handle: number;
  readonly type: number | null;
  readonly model: string;
  readonly variant: string | null;
  readonly name: string;
  readonly mac: string | null;
}

const LIST_WAIT_MS = 3000;
const SHORTEST_PAUSE_MS = 10;
const LONGEST_PAUSE_MS = 200;

/**
 * Asks for the library's list until it is as wanted, or the time is over: the first can be empty,
 * and the units can come one by one.
 */
async function listedIds(isAsWanted: (ids: readonly number[]) => boolean): Promise<number[]> {
  const end = performance.now() + LIST_WAIT_MS;
  let ids = capture.deviceIds();
  let pauseMs = SHORTEST_PAUSE_MS;
  while (!isAsWanted(ids) && performance.now() < end) {
    await sleep(pauseMs);
    pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
    ids = capture.deviceIds();
  }
  return ids;
}

export function describe(handle: number, index: number): UnitDescription {
  const type = capture.deviceType(handle);
  const named = type === null ? undefined : modelOf(type);
  const unnamed = capture.flashWriter(handle) ? "Kelvane being updated" : `type ${type}`;
  const [model, variant] = named?.[0] ? named : [unnamed, null];
  return {
    index,
    handle,
    type,
    model,
    variant,
    name: variant ? `${model} ${variant}` : model,
    mac: capture.macOf(handle),
  };
}

/** A list that has not changed for so long is whole. */
const STILL_MS = 500;

/** Every unit attached. */
export async function devices(): Promise<UnitDescription[]> {
  let count = 0;
  let since = 0;
  const ids = await listedIds(({ length }) => {
    const now = performance.now();
    if (length !== count) [count, since] = [length, now];
    return count > 0 && now - since >= STILL_MS;
  });
  return ids.map(describe);
}

/** The unit that `--device` names by MAC or by place; without it the first. */
export async function pick(opts: Options): Promise<UnitDescription> {
  const wanted = textOf(opts, "device") ?? "0";
  const place = numberOf(wanted);
  const unknown = `no Kelvane matches "${wanted}"`;
  if (place === undefined && !MAC.test(wanted)) return die(unknown);

  const mac = wanted.toLowerCase();
  // Such a unit does not tell its MAC.
  if (capture.isFlashLocked(mac)) return die(BEING_WRITTEN);
  let index = -1;
  const ids = await listedIds((listed) => {
    index = place ?? listed.findIndex((id) => capture.macOf(id) === mac);
    return listed[index] !== undefined;
  });
  if (ids[index] !== undefined || ids.length === 0) return chosen(ids, index);
  return die(capture.isFlashLocked(mac) ? BEING_WRITTEN : unknown);
}

function chosen(ids: readonly number[], index: number): UnitDescription {
  const handle = ids[index] ?? die("no Kelvane found");
  return capture.flashWriter(handle) ? die(BEING_WRITTEN) : describe(handle, index);
}

/**
 * The unit for what cannot be undone. It has to be named while there are others, and one alone is
 * believed only when the time is over: the others may still be on their way into the list.
 */
export async function pickNamed(opts: Options): Promise<UnitDescription> {
  const unit = opts.has("device") ? await pick(opts) : await only();
  return testlock.heldElsewhere(unit.mac) ? die(testlock.RUNS_ALREADY) : unit;
}

async function only(): Promise<UnitDescription> {
  const ids = await listedIds(({ length }) => length > 1);
  if (ids.length > 1) return die("several Kelvanes are attached: name one with -d <MAC>");
  return chosen(ids, 0);
}

const LEAVING_MS = 2000;

/**
 * Restarts the unit and sees it off: it stays listed for a moment, in which the script's next command
 * would begin to write to it.
 */
export async function restart({ handle }: UnitDescription): Promise<boolean> {
  const device = new Manager().find(handle);
  // Whoever changes only the gaps of its generator's frames has to know that they are gone.
  if (device) forgetTable(device);
  if (!capture.restartDevice(handle)) return false;
  const end = performance.now() + LEAVING_MS;
  while (capture.deviceIds().includes(handle) && performance.now() < end) {
    if (!(await pause(SHORTEST_PAUSE_MS))) break;
  }
  return true;
}

/** Whether the unit has the capability of that key. */
export function has(unit: UnitDescription, key: string): boolean {
  const entry = capsOf(capture.capabilities(unit.handle)).find((cap) => cap.key === key);
  return entry?.present ?? false;
}

/** Whether the unit is there as a generator, and captures nothing until it gets its other firmware. */
export function runsGenerator({ handle }: UnitDescription): boolean {
  const device = new Manager().find(handle);
  return device !== null && describeDevice(device).fpgaKind === "generator";
}
