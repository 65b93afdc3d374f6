/** Examples of what the files will be called, and of the times they will cover. */

import { DEFAULT_PATTERN } from "../../../core/shared/captureconfig.ts";
import { clockText, twoDigits } from "../../../core/shared/clocktext.ts";

/** The name of the file with that number, if it were opened now. */
export function exampleName(pattern: string, file: number, now: Date, localTime: boolean): string {
  // the same wall clock, read as if it were UTC
  const shift = localTime ? now.getTimezoneOffset() * 60_000 : 0;
  const clock = new Date(now.getTime() - shift);
  const year = String(clock.getUTCFullYear());
  const fields = new Map([
    ["%N", String(file).padStart(5, "0")],
    ["%Y", year],
    ["%y", year.slice(-2)],
    ["%M", twoDigits(clock.getUTCMonth() + 1)],
    ["%D", twoDigits(clock.getUTCDate())],
    ["%H", twoDigits(clock.getUTCHours())],
    ["%m", twoDigits(clock.getUTCMinutes())],
    ["%s", twoDigits(clock.getUTCSeconds())],
  ]);
  return (pattern || DEFAULT_PATTERN).replace(/%[NYyMDHms]/g, (field) => fields.get(field) ?? "");
}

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
