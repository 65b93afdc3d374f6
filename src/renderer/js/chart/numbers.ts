/** Numbers on charts: short, and with the system's decimal mark. */

import { fixed, withDecimalMark } from "../locale.ts";

/** Below each bound: what the value is divided by, the decimals and the unit. */
const FORMS = [
  [1e3, 1, 0, ""],
  [1e4, 1e3, 2, "k"],
  [1e5, 1e3, 1, "k"],
  [1e6, 1e3, 0, "k"],
  [1e7, 1e6, 2, "M"],
  [1e9, 1e6, 1, "M"],
  [Number.POSITIVE_INFINITY, 1e9, 2, "G"],
] as const;

/** A count in few characters. */
export function shortNumber(v: number): string {
  const [, unit, decimals, name] = FORMS.find(([bound]) => v < bound) ?? FORMS[6];
  const scaled = v / unit;
  return `${decimals === 0 ? Math.round(scaled) : fixed(scaled, decimals)}${name}`;
}

/** All of its decimals, and no more. */
export const plainNumber = (value: number): string => withDecimalMark(String(value));

export const wholeNumber = (value: number): string => String(Math.round(value));
