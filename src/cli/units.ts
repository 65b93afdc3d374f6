/** The units attached, and the one a command acts on. */

import { capsOf } from "../core/caps.ts";
import * as capture from "../main/capture.ts";
import { modelOf } from "../main/device/models.ts";
import { die, numberOf, type Options } from "./args.ts";
import type { Answer } from "./command.ts";
import { nap } from "./output.ts";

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
const LIST_POLL_MS = 200;

/** The library's first list can come back empty while it still asks the driver. */
function deviceIds(limitMs = LIST_WAIT_MS): number[] {
  const start = performance.now();
  let ids = capture.deviceIds();
  while (ids.length === 0 && performance.now() - start <= limitMs) {
    nap(LIST_POLL_MS);
    ids = capture.deviceIds();
  }
  return ids;
}

export function describe(handle: number, index: number): UnitDescription {
  const type = capture.deviceType(handle);
  const named = type === null ? undefined : modelOf(type);
  const [model, variant] = named?.[0] ? named : [`type ${type}`, null];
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

export function devices(): UnitDescription[] {
  return deviceIds().map(describe);
}

/** The unit that `--device` names by MAC or by place; without it the first. */
export function pick(opts: Options): UnitDescription {
  const units = devices();
  const [first] = units;
  if (first === undefined) return die("no Kelvane found");
  const wanted = opts.get("device");
  if (wanted === undefined) return first;
  const text = wanted === true ? "" : wanted;
  return (
    units.find((unit) => unit.mac === text.toLowerCase()) ??
    units.find((unit) => unit.index === numberOf(text)) ??
    die(`no Kelvane matches "${text}"`)
  );
}

/** Whether the unit has the capability of that key. */
export function has(unit: UnitDescription, key: string): boolean {
  const entry = capsOf(capture.capabilities(unit.handle)).find((cap) => cap.key === key);
  return entry?.present ?? false;
}

/** How every text about a unit opens. */
export function unitLine(unit: UnitDescription): string {
  return `${unit.name} ${unit.mac}`;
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

/** The unit has no such thing. */
export function refuse(unit: UnitDescription, noun: string): Answer {
  const reason = `this device has no ${noun}`;
  return { ...brief(unit, reason, { supported: false, reason }), failed: true };
}

/** The unit could and did not. */
export function failed(unit: UnitDescription, error: string): Answer {
  return { ...brief(unit, `Failed: ${error}`, { ok: false, error }), failed: true };
}
