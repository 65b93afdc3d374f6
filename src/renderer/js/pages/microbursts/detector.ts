/**
 * The detector's units: its clock, its peak windows and its duration bins. At 1 Gb/s windows and
 * bins last eight times longer, so that they hold the same amount of traffic.
 */

import type { DetectorStatus } from "../../../../core/shared/microburst.ts";
import { withDecimalMark } from "../../locale.ts";

export {
  CLOCK_NS,
  CLOCKS_PER_SECOND,
  clocksToUs,
  WINDOW_CLOCKS,
} from "../../../../core/shared/detectorclock.ts";

/** How many times longer windows and bins last than at 10 Gb/s. */
export type WindowScale = DetectorStatus["windowScale"];

const WINDOW_LABELS = ["13 µs", "105 µs", "839 µs"];
const WINDOW_LABELS_1G = ["105 µs", "839 µs", withDecimalMark("6.7 ms")];

export const windowLabels = (scale: WindowScale): readonly string[] =>
  scale === 8 ? WINDOW_LABELS_1G : WINDOW_LABELS;

/** Microseconds; a trailing "m" means milliseconds. */
const BIN_LABELS = "<13 <26 <52 <105 <210 <420 <839 <1.7m <3.4m <6.7m <13.4m >=13.4m".split(" ");
const BIN_LABELS_1G =
  "<105 <210 <420 <839 <1.7m <3.4m <6.7m <13.4m <26.8m <53.7m <107m >=107m".split(" ");

export const BINS = BIN_LABELS.length;

export function binText(bin: number, scale: WindowScale): string {
  const label = (scale === 8 ? BIN_LABELS_1G : BIN_LABELS)[bin] ?? "";
  const text = withDecimalMark(label.replace(">=", "≥"));
  return text.endsWith("m") ? `${text.slice(0, -1)} ms` : `${text} µs`;
}

const LEAST = [
  [0, "Off", "Off"],
  [13, "≥13 µs", "≥105 µs"],
  [26, "≥26 µs", "≥210 µs"],
  [52, "≥52 µs", "≥420 µs"],
  [105, "≥105 µs", "≥839 µs"],
  [210, "≥210 µs", "≥1.7 ms"],
  [420, "≥420 µs", "≥3.4 ms"],
  [839, "≥839 µs", "≥6.7 ms"],
  [1678, "≥1.7 ms", "≥13.4 ms"],
  [3355, "≥3.4 ms", "≥26.8 ms"],
  [6711, "≥6.7 ms", "≥53.7 ms"],
  [13422, "≥13.4 ms", "≥107 ms"],
] as const;

/** The least burst shown: microseconds at 10 Gb/s, and its label at 10 and at 1 Gb/s. */
export const SHORTEST = LEAST.map(
  ([us, label, slowLabel]) => [us, withDecimalMark(label), withDecimalMark(slowLabel)] as const,
);
