/** Follows the capture to disk on a unit, so that each start and each end is told once. */

import type { CaptureEnd, CaptureStatus, Figures } from "../../core/shared/reading.ts";
import { RESULT } from "../../core/shared/results.ts";
import { wording } from "../../core/shared/wording.ts";
import type { UnitEntry } from "./entry.ts";
import { logEvent } from "./events.ts";

export interface DiskRun {
  running: boolean;
  /** The library's last code. A capture that goes well may leave it as it was. */
  code: number;
  /** Not yet carried by a reading. */
  ends: CaptureEnd[];
  /** When a status told that the unit had gone; ms since the process began. */
  lostAt?: number;
}

const LEFT: CaptureEnd = {
  failure: wording("The capture broke off: the Kelvane was unplugged or restarted"),
};

const UNKNOWN: CaptureEnd = { failure: wording("The capture broke off: code {code}") };

/** The library has one code for whatever keeps a file from being written. */
const FAILURES: ReadonlyMap<number, CaptureEnd> = new Map([
  [
    RESULT.CANNOT_CREATE_FILE,
    {
      failure: wording(
        "The capture broke off: the disk is full, or the next file could not be created - check the folder, permissions, or a file of that name",
      ),
    },
  ],
  [RESULT.NO_DEVICE, LEFT],
]);

const WELL: CaptureEnd = { failure: null };

function tellEnd(entry: UnitEntry, run: DiskRun, { failure }: CaptureEnd, figures?: Figures): void {
  const told = failure ?? wording("Capture stopped");
  const { message } = logEvent(entry, "Capture", told, figures);
  run.ends.push({ failure: failure && message });
}

/** Tells of a capture that ended with the host before this one. */
export function captureLost(entry: UnitEntry, end: CaptureEnd): true {
  entry.diskRun ??= { running: false, code: 0, ends: [] };
  tellEnd(entry, entry.diskRun, end);
  return true;
}

/** The units that left in the middle of a capture, by MAC: their logs went with them. */
const left = new Set<string | null>();

/** A reading may tell that a unit has gone so long before the list does. */
const LEAVING_MS = 20_000;

export function unitLeft({ info, ownCapture, diskRun }: UnitEntry): void {
  const lostAt = diskRun?.lostAt ?? Number.NEGATIVE_INFINITY;
  if (ownCapture?.runs || performance.now() - lostAt < LEAVING_MS) left.add(info.mac);
}

export function unitBack(entry: UnitEntry): void {
  if (left.delete(entry.info.mac)) captureLost(entry, LEFT);
}

/** The engine took a start. The capture may be over before anybody asks for its status. */
export function captureBegan(entry: UnitEntry): void {
  entry.diskRun ??= { running: false, code: 0, ends: [] };
  if (entry.diskRun.running) return;
  entry.diskRun.running = true;
  entry.diskRun.lostAt = undefined;
  logEvent(entry, "Capture", wording("Capture started"));
}

/** Answers whether the status shows the end of a capture. One that could not be read shows nothing. */
export function followCapture(entry: UnitEntry, status: CaptureStatus | null): boolean {
  if (!status) return false;
  const { running, error } = status;
  const known = entry.diskRun;
  if (!known) {
    entry.diskRun = { running, code: error, ends: [] };
    return false;
  }
  const ended = known.running && !running;
  if (running) captureBegan(entry);
  if (ended) {
    const wentWell = error === 0 || error === known.code;
    const end = wentWell ? WELL : FAILURES.get(error);
    if (end === LEFT) known.lostAt = performance.now();
    if (end) tellEnd(entry, known, end);
    else tellEnd(entry, known, UNKNOWN, { code: String(error) });
  }
  known.running = running;
  known.code = error;
  return ended;
}

/** The captures that ended since this was last asked, or undefined when there are none. */
export function takeEnds({ diskRun }: UnitEntry): CaptureEnd[] | undefined {
  return diskRun?.ends.length ? diskRun.ends.splice(0) : undefined;
}
