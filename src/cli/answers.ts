/** The forms of an answer about a unit. */

import type { Answer } from "./command.ts";
import type { UnitDescription } from "./units.ts";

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

/** The unit has no such thing. */
export function refuse(unit: UnitDescription, noun: string): Answer {
  const reason = `this device has no ${noun}`;
  return { ...brief(unit, reason, { supported: false, reason }), failed: true };
}

/** The unit could and did not. */
export function failed(unit: UnitDescription, error: string): Answer {
  return { ...brief(unit, `Failed: ${error}`, { ok: false, error }), failed: true };
}
