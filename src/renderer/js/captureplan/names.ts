/** The files' names as the plan has room for them, and the times that they will cover. */

import { clockText } from "../../../core/shared/clocktext.ts";

const shortened = (text: string) =>
  `${text.slice(0, Math.trunc(text.length / 2 - 1))}…${text.slice(Math.trunc(text.length / 2 + 2))}`;

/** The name as it is where it fits, else with its middle left out. */
export function fitName(name: string, width: number, widthOf: (text: string) => number): string {
  if (widthOf(name) <= width) return name;
  let part = name;
  while (part.length > 8 && widthOf(shortened(part)) > width) part = part.slice(0, -2);
  return shortened(part);
}

/** The `k`-th time from now at which a file ends, for files of that many seconds. */
export function boundaryDate(k: number, seconds: number, now: Date): Date {
  const period = Math.max(1, seconds);
  const today = now.getHours() * 3600 + now.getMinutes() * 60 + now.getSeconds();
  const next = (Math.floor(today / period) + k) * period;
  return new Date(now.getFullYear(), now.getMonth(), now.getDate(), 0, 0, next);
}

/** The time of day; the seconds matter only to files shorter than a minute. */
export function clockLabel(time: Date, seconds: number): string {
  return clockText(time, seconds < 60 ? "s" : "min");
}
