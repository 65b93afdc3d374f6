/**
 * Whether each file of a capture can have its name. The capture engine ends a capture at the first
 * name that is taken, hours after its start and without a question.
 */

import { type CaptureConfig, DEFAULT_PATTERN } from "../../core/shared/captureconfig.ts";
import { exampleName } from "../../core/shared/capturename.ts";
import { wording } from "../../core/shared/wording.ts";

type Files = Pick<
  CaptureConfig,
  "loop" | "fileSize" | "fileDuration" | "alignToClock" | "filesNumber" | "pattern" | "localTime"
>;

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/** By then each time of day has come again, also when the clocks go back. */
const DAY_ROUND = DAY + HOUR;
const TWO_WEEKS = 14 * DAY;

/** The most that USB brings. */
const BYTES_PER_SECOND = 600e6;

const TWICE = wording(
  "Two files of this capture would get the same name, and it would end there: put the file counter %N into the file name pattern.",
);

/** What to change before such a capture can begin; null when all its files will find their names. */
export function nameFault(files: Files, there: readonly string[], now: Date): string | null {
  const pattern = files.pattern || DEFAULT_PATTERN;
  if (pattern.includes("%N")) return inWay(numberedInWay({ ...files, pattern }, there, now));
  const taken = new Set(there);
  const start = now.getTime();
  return (
    clash(files, taken, { from: start, until: start + DAY_ROUND, last: lastFile(files) }) ??
    clashAsClocksGoBack(files, taken, start)
  );
}

const inWay = (name: string | undefined) =>
  name === undefined
    ? null
    : `This capture would come to the name of a file that is in its folder already, and end there: ${name}. Change the file name pattern or the folder, or move such files away.`;

/** The number of the capture's last file. */
function lastFile({ loop, fileSize, fileDuration, filesNumber }: Files): number {
  if (!fileSize && !fileDuration) return 1;
  return loop ? Number.POSITIVE_INFINITY : filesNumber || Number.POSITIVE_INFINITY;
}

function numberedInWay(files: Files, there: readonly string[], now: Date): string | undefined {
  // no name has a slash in it
  const name = exampleName(files.pattern.replaceAll("%N", "/"), 0, now, files.localTime);
  const parts = name.split("/").map((part) => part.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  const [head, ...rest] = parts;
  const numbered = new RegExp(`^${head}(?<number>\\d{5,})${rest.join("\\k<number>")}$`);
  const numberOf = (each: string) => Number(numbered.exec(each)?.groups?.number);
  return there.filter((each) => numberOf(each) <= lastFile(files)).sort()[0];
}

interface Span {
  /** When a file is opened; ms since the epoch, like `until`. */
  readonly from: number;
  readonly until: number;
  /** The number of the last file, counted from that one. */
  readonly last: number;
}

/** Goes through names without a number, each file coming as early as its limits allow. */
function clash(files: Files, taken: ReadonlySet<string>, { from, until, last }: Span) {
  const kept = files.loop && files.filesNumber ? files.filesNumber : Number.POSITIVE_INFINITY;
  const opened = new Map<string, number>();
  for (let at = from, file = 1; at <= until && file <= last; at = nextFile(files, at), file++) {
    const name = exampleName(files.pattern, file, new Date(at), files.localTime);
    if (taken.has(name)) return inWay(name);
    const before = opened.get(name);
    // a ring deletes its oldest file once the new one is there
    if (before !== undefined && file - before <= kept) return TWICE;
    opened.set(name, file);
  }
  return null;
}

function nextFile({ fileSize, fileDuration, alignToClock }: Files, at: number): number {
  const full = fileSize ? (fileSize / BYTES_PER_SECOND) * SECOND : Number.POSITIVE_INFINITY;
  const due = fileDuration ? fileDuration * SECOND : Number.POSITIVE_INFINITY;
  const today = (at - new Date(at).getTimezoneOffset() * MINUTE) % DAY;
  return at + Math.min(full, alignToClock ? due - (today % due) : due);
}

/** The night has an hour that comes twice: a capture that has run well for days would end in it. */
function clashAsClocksGoBack(files: Files, taken: ReadonlySet<string>, start: number) {
  const back = files.localTime ? clocksGoBack(start + DAY_ROUND, start + TWO_WEEKS) : null;
  if (back === null) return null;
  const [from, until] = [back - HOUR, back + 2 * HOUR];
  const duration = files.fileDuration * SECOND;
  // the fewest files that can have come by then
  const passed = duration ? Math.floor((from - start) / duration) : 0;
  const span = { from: duration ? start + passed * duration : from, until };
  return clash(files, taken, { ...span, last: lastFile(files) - passed });
}

/** Within the hour after that moment they do; null when they don't in that time. */
function clocksGoBack(from: number, until: number): number | null {
  const behind = (at: number) => new Date(at).getTimezoneOffset();
  for (let at = from; at < until; at += HOUR) if (behind(at + HOUR) > behind(at)) return at;
  return null;
}
