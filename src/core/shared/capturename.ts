/** What the capture engine calls its files. */

import { DEFAULT_PATTERN } from "./captureconfig.ts";
import { twoDigits } from "./clocktext.ts";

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
