/** The delay of a cable: in ns, as its length, and in the steps that a unit applies it in. */

import type { DeviceInfo } from "../../../../core/shared/devices.ts";
import { ppsScale, type Scale } from "../../../../core/shared/ppsdelay.ts";
import { fixed, parseNum } from "../../locale.ts";
import { has, OPT } from "../../opts.ts";

const ANTENNA_MAX_NS = 1000;
/** Of coax, which carries a signal at about two thirds of the speed of light. */
const NS_PER_M = 5.05;
const NS_PER_FT = NS_PER_M * 0.3048;

export const ANTENNA_SCALE: Scale = { step: 1, largest: ANTENNA_MAX_NS };

/** How the unit's capture engine applies the delay of the external PPS. */
export const compScale = (unit: Pick<DeviceInfo, "opts" | "fpga"> | null): Scale =>
  ppsScale(has(unit, OPT.SFP), unit?.fpga ?? 0);

const UNITS: readonly (readonly [RegExp, nsEach: number])[] = [
  [/\s*(ns|nsec)$/, 1],
  [/\s*(m|met(re|er)s?)$/, NS_PER_M],
  [/\s*(ft|feet|foot|')$/, NS_PER_FT],
];

/** A delay typed in ns or as a cable's length; NaN when it is neither. */
export function parseDelayNs(text: string): number {
  const typed = text.trim().toLowerCase();
  const [unit, nsEach] = UNITS.find(([ending]) => ending.test(typed)) ?? [/$/, 1];
  const amount = parseNum(typed.replace(unit, ""));
  return Number.isFinite(amount) ? amount * nsEach : Number.NaN;
}

export const withinScale = (steps: number, { largest }: Scale): number =>
  Math.min(largest, Math.max(0, Math.round(steps)));

export const delayText = (steps: number, { step }: Scale): string =>
  fixed(steps * step, Number.isInteger(step) ? 0 : 2);

/** The cable behind a delay, to be read on into the field with the delay itself. */
export function lengthLabel(ns: number): string {
  if (!(ns > 0)) return "";
  const metres = ns / NS_PER_M;
  const feet = ns / NS_PER_FT;
  const metreDecimals = metres < 10 ? 2 : metres < 100 ? 1 : 0;
  return `${fixed(metres, metreDecimals)} m (${fixed(feet, feet < 30 ? 1 : 0)} ft) ≈`;
}
