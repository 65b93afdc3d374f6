/** What a GNSS receiver tells of itself, as lines of a table. */

import type {
  GpsClock,
  GpsDilution,
  GpsFix,
  GpsPps,
  GpsSurvey,
  GpsSystem,
  GpsView,
} from "../../../core/shared/gps.ts";
import { hasReference, type TimingStatus } from "../../../core/shared/reading.ts";
import { plainNumber } from "../chart/numbers.ts";
import { t } from "../i18n.ts";
import { fixed } from "../locale.ts";
import { listed, withAside } from "../phrases.ts";

const NONE = "—";

/**
 * Looked up letter by letter in fixText. A letter without an entry is shown as it stands.
 */
const FIX_MODE: ReadonlyMap<string, string> = new Map([
  ["N", "no fix"],
  ["A", "autonomous"],
  ["D", "differential"],
  ["E", "estimated"],
  ["R", "RTK"],
  ["F", "float RTK"],
  ["M", "manual"],
  ["S", "simulated"],
]);

/**
 * The place in the list is the mode's number, so entries can't be reordered.
 */
const PPS_MODE = [
  "off",
  "always",
  "with a fix",
  "when TRAIM is OK",
  "under the accuracy threshold",
] as const;

const POS_MODE = ["navigation", "self survey", "continuous survey", "position hold"] as const;
/**
 * The places in POS_MODE, self and continuous survey, for which surveyText adds sigma and minutes.
 * Null is in the type so that an unknown mode can be looked up too.
 */
const SURVEYS: readonly (number | null)[] = [1, 2];

/** The word for a state, or its number when it has none. */
export const wordOf = (words: readonly string[], state: number | null): string =>
  words[state ?? -1] ?? String(state ?? NONE);

export type Fact = readonly [label: string, value: string];

/** `systems` have a line each, whether or not one of their satellites is in view. */
export function factsOf(
  { fix, dop, summary, pps, survey, time }: GpsView,
  systems: Iterable<string>,
  timing: TimingStatus | null,
): Fact[] {
  // A part that the receiver hasn't told keeps its line and gets a dash, so the rows stay in place
  // from one answer to the next. Only `systems` changes their number.
  return [
    ["Fix", fixText(fix)],
    ["Position", fix ? positionText(fix) : NONE],
    ["Dilution (P / H / V)", dop ? dilutionText(dop) : NONE],
    ...Array.from(systems, (name): Fact => [name, systemText(summary[name])]),
    ["Receiver PPS", pps ? ppsText(pps) : NONE],
    ["Position mode", survey ? surveyText(survey) : NONE],
    ["Board PPS / sync", timing ? boardText(timing) : NONE],
    ["UTC", time ? clockText(time) : NONE],
  ];
}

function fixText(fix: GpsFix | null): string {
  // `||` and not `??`: an empty mode counts as "N" too, so there is always at least one word. "AX"
  // is split into "A" and "X" and gives "autonomous / X".
  const modes = [...(fix?.mode || "N")].map((letter) => t(FIX_MODE.get(letter) ?? letter));
  return listed(`${fix?.used ?? 0} ${t("satellites")}`, modes.join(" / "));
}

function positionText({ lat, lon, alt }: GpsFix): string {
  // Half a position is none: both coordinates must be there. The altitude may be missing, in which
  // case its part is left out.
  if (lat === null || lon === null) return NONE;
  return listed(`${fixed(lat, 5)}°`, `${fixed(lon, 5)}°`, alt !== null && `${plainNumber(alt)} m`);
}

/**
 * A dilution of 0 is treated like a missing one and gets a dash.
 */
const dilutionText = ({ pdop, hdop, vdop }: GpsDilution): string =>
  [pdop, hdop, vdop].map((each) => (each ? fixed(each, 1) : NONE)).join(" / ");

function systemText(system: GpsSystem | undefined): string {
  if (!system) return t("none in view");
  const { used, tracked, inView, meanSnr } = system;
  const counts = listed(
    `${used} ${t("used")}`,
    `${tracked} ${t("heard")}`,
    `${inView} ${t("in view")}`,
  );
  // A mean of null or 0 is left out, as when satellites are in view but none is heard.
  return meanSnr ? `${counts} - ${fixed(meanSnr)} dB-Hz ${t("mean")}` : counts;
}

function ppsText({ on, mode, accuracyNs }: GpsPps): string {
  const state = withAside(t(on ? "on" : "off"), t(wordOf(PPS_MODE, mode)));
  // From 9999 ns upwards the figure counts as no estimate, and only the state is shown.
  const estimated = accuracyNs !== null && accuracyNs < 9999;
  return listed(state, estimated && `${t("estimated")} ±${plainNumber(accuracyNs)} ns`);
}

function surveyText({ posMode, sigmaM, seconds, thresholdSeconds }: GpsSurvey): string {
  const mode = t(wordOf(POS_MODE, posMode));
  if (!SURVEYS.includes(posMode)) return mode;
  // Each is rounded by itself and null counts as 0: 1790 of 3600 seconds read "30 / 60 min".
  const minutes = [seconds, thresholdSeconds].map((each) => Math.round((each ?? 0) / 60));
  const sigma = sigmaM === null ? NONE : plainNumber(sigmaM);
  return listed(`${mode} - σ ${sigma} m`, `${minutes.join(" / ")} min`);
}

function boardText(timing: TimingStatus): string {
  const { gpsPps, timestampSync, deviation } = timing;
  const seen = t(gpsPps === 1 ? "PPS seen" : "no PPS");
  const locked = t(timestampSync === 1 ? "locked" : "not locked");
  // Without a reference there is nothing to deviate from, so even a deviation of 0 is held back.
  const known = hasReference(timing) && Number.isFinite(deviation);
  return listed(seen, locked, known && `${t("deviation")} ${fixed(deviation)} ns`);
}

function clockText({ utc, day, month, year }: GpsClock): string {
  // "083015.00" is cut to "083015" and paired into "08:30:15", without the fraction. An empty time
  // matches nothing and gives a dash instead of a bare date.
  const clock = utc.slice(0, 6).match(/../g)?.join(":");
  return clock ? `${year}-${month}-${day} ${clock}` : NONE;
}
