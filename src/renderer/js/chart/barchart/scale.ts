/** The heights of a bar chart: where its scale ends, and what is written along it. */

import { plainNumber } from "../numbers.ts";

export interface BarScale {
  readonly top: number;
  readonly ticks: readonly number[];
  /** A value's share of the plot's height. */
  share(value: number): number;
}

export const barScale = (most: number, log: boolean): BarScale =>
  log ? decades(most) : linear(most);

/** Counted from one more than the value: 0 lies on the base line, and 1 can be seen. */
function decades(most: number): BarScale {
  const count = Math.ceil(Math.log10(Math.max(10, most)));
  const top = 10 ** count;
  return {
    top,
    ticks: Array.from({ length: count + 1 }, (_, power) => 10 ** power),
    share: (value) => (value <= 0 ? 0 : Math.log10(1 + value) / Math.log10(1 + top)),
  };
}

function linear(most: number): BarScale {
  const top = niceTop(most);
  const quarters = [0, 1, 2, 3, 4].map((part) => Math.round((top * part) / 4));
  return { top, ticks: [...new Set(quarters)], share: (value) => value / top };
}

function niceTop(most: number): number {
  if (most <= 4) return 4;
  const decade = 10 ** Math.floor(Math.log10(most));
  return Math.ceil(most / decade) * decade;
}

export function shortN(value: number): string {
  const [unit, name] = value >= 1e6 ? [1e6, "M"] : value >= 1e3 ? [1e3, "k"] : [1, ""];
  return `${plainNumber(value / unit)}${name}`;
}
