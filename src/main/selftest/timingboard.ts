/** The timing board, its fix and how closely the timestamps follow it. */

import { hasHandle } from "../../core/memcapture.ts";
import { BOARD, type TimingStatus } from "../../core/shared/reading.ts";
import type { SyncState } from "../../core/shared/unitrecords.ts";
import { wording } from "../../core/shared/wording.ts";
import { syncState } from "../../core/tsmonitor.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import type { SelfTest } from "./engine.ts";
import { samplesOf } from "./samples.ts";
import type { TestRun } from "./testrun.ts";

/**
 * The position is the board's state number. A number past the end of the list finds nothing here
 * and is noted as it is.
 */
const BOARDS = ["available", "absent", "locked"];
/**
 * The position is the receiver's fix number, so 0 is the one value that counts as no fix. A number
 * past the list is shown as plain digits.
 */
const FIXES = ["no fix", "2D fix", "3D fix"];
/** The board's states are yes, no and unknown. */
const YES = 1;
/**
 * The limit itself already fails, because the deviation has to be below it.
 */
const MAX_DEVIATION_NS = 1000;

/** What somebody chose for the timestamps to follow, where no pulse comes from there. */
const withoutPulse = ({ gpsPps, externalPps }: TimingStatus, mode: SyncState["mode"]) =>
  ({
    auto: null,
    host: "the host tick",
    gps: gpsPps === YES ? null : "the GPS pulse",
    ext: externalPps === YES ? null : "the external pulse",
    none: "the oscillator alone",
  })[mode];

/**
 * Each early return ends the test at the point where later questions would make no sense. Without
 * a handle, a fitted board, or both fix and satellites it skips; without an answer it ends on the
 * failed check.
 */
export async function tGps(test: SelfTest, r: TestRun): Promise<void> {
  const handle = test.entry.ddHandle;
  if (!hasHandle(handle)) return r.skip(wording("the capture engine has no handle for this unit"));
  const found = insist(() => capture.timingStatus(handle));
  r.check(wording("the timing board answers"), found !== null);
  if (!found) return;
  const { boardState, usedSats, gpsPps, externalPps, timestampSync } = found;
  r.note(wording("board"), BOARDS[boardState] ?? boardState);
  // This comes before the check on presence, so a unit without a board is skipped and not failed.
  // A board in any other state goes on and counts as present.
  if (boardState === BOARD.absent) return r.skip(wording("no timing board fitted"));
  r.check(wording("the timing board is present"), true);

  const fix = FIXES[found.fix] ?? String(found.fix);
  r.note(wording("fix"), fix);
  r.note(wording("satellites"), `${usedSats} used (${constellations(found)})`);
  // Both have to be zero for a skip. With fix 0 and 3 satellites in use the test goes on, fails
  // the check on the fix and passes the one on satellites.
  if (found.fix === 0 && usedSats === 0) return r.skip(whyNoFix(found));

  r.check(wording("the receiver has a fix"), found.fix > 0, fix);
  r.check(wording("satellites are being used"), usedSats > 0, usedSats);
  const [gps, external] = [gpsPps, externalPps].map((pps) => (pps === YES ? "yes" : "no"));
  r.check(
    wording("the pulse per second arrives"),
    gpsPps === YES || externalPps === YES,
    `GPS PPS ${gps}, external PPS ${external}`,
  );

  // A source comes back only when the chosen mode has no pulse to follow. Mode gps with its pulse
  // arriving gives null and is judged below; without the pulse it gives a text, and the test ends
  // with a headline and no verdict on the deviation.
  const source = withoutPulse(found, syncState(test.entry).mode);
  if (source) {
    const chosen = `forced to ${source}`;
    r.note(wording("timestamps"), `${chosen} - whether they follow the pulse is not judged`);
    return r.headline(`${fix}, ${usedSats} satellites, timestamps ${chosen}`);
  }
  const statuses = await samplesOf(test, { forMs: 5000, everyMs: 500 }, () =>
    capture.timingStatus(handle),
  );
  // Without this, Math.max of no values would be -Infinity and would pass as a small deviation.
  if (statuses.length === 0) return;
  const deviations = statuses.map(({ deviation }) => Math.abs(deviation));
  // The sign is gone by now, so -40 and 25 give 40. Rounding comes before the comparison: 999.9996
  // becomes 1000 and fails.
  const worst = Number(Math.max(...deviations).toFixed(3));
  r.note(wording("deviation from PPS"), `${worst} ns worst of ${statuses.length} samples`);
  r.checkOr(
    wording("the timestamps are locked to the pulse"),
    timestampSync === YES,
    wording("the timestamp clock is not synchronised"),
  );
  r.check(wording("deviation stays small"), worst < MAX_DEVIATION_NS, `${worst} ns`);
  r.headline(`${fix}, ${usedSats} satellites, ${worst} ns from PPS`);
}

/** The satellites used of those in view. */
const constellations = (status: TimingStatus): string =>
  [
    `GPS ${status.gpsUsedSats}/${status.gpsSats}`,
    `GLONASS ${status.glonassUsedSats}/${status.glonassSats}`,
    `Galileo ${status.galileoUsedSats}/${status.galileoSats}`,
  ].join(", ");

/** Which is no fault of the unit. */
function whyNoFix({ gpsSats, glonassSats, galileoSats }: TimingStatus): string {
  // In view, not in use: 4 GPS, 2 GLONASS and 0 Galileo satellites make 6, and the advice is then
  // to wait rather than to look at the antenna.
  const visible = gpsSats + glonassSats + galileoSats;
  return visible > 0
    ? `the receiver sees ${visible} satellites but has no fix yet - a cold start takes several minutes`
    : wording("no fix and no satellites in view - check the antenna and its view of the sky");
}
