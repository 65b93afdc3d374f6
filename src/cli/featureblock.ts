/**
 * The unit's feature block: one record that is read, changed and written back whole, so that what
 * nobody asked for stays as it was.
 */

import { ppsScale, type Scale } from "../core/shared/ppsdelay.ts";
import type { DeviceFeatures } from "../core/shared/unitrecords.ts";
import { insist } from "../main/capture/refusals.ts";
import * as capture from "../main/capture.ts";
import { unanswered } from "./answers.ts";
import { type Options, onOff } from "./args.ts";
import { has, type UnitDescription } from "./units.ts";

export type FeatureField = keyof DeviceFeatures;

export function featuresOf(unit: UnitDescription): DeviceFeatures {
  return insist(() => capture.featuresGet(unit.handle)) ?? unanswered(unit, " for its features");
}

/** Sets the fields whose switches were given, and answers these as "switch=on" or "switch=off". */
export function turn(
  features: DeviceFeatures,
  opts: Options,
  switches: readonly (readonly [name: string, field: FeatureField, ...rest: unknown[]])[],
): string[] {
  const changes: string[] = [];
  for (const [name, field] of switches) {
    const value = onOff(opts.get(name));
    if (value === undefined) continue;
    features[field] = value;
    changes.push(`${name}=${value ? "on" : "off"}`);
  }
  return changes;
}

export function stateWord(flag: number | boolean): string {
  return Number(flag) === 1 ? "Enabled" : "Disabled";
}

export const ppsScaleOf = (unit: UnitDescription): Scale =>
  ppsScale(has(unit, "sfp"), capture.versions(unit.handle)?.fpga ?? 0);
