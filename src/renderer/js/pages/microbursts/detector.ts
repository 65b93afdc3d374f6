/**
 * The names of the detector's peak windows and duration bins. At 1 Gb/s both last eight times
 * longer, so that they hold the same amount of traffic.
 */

import { binLabels } from "../../../../core/shared/detectorclock.ts";
import type { DetectorStatus } from "../../../../core/shared/microburst.ts";
import { withDecimalMark } from "../../locale.ts";

/** How many times longer windows and bins last than at 10 Gb/s. */
export type WindowScale = DetectorStatus["windowScale"];

const WINDOW_LABELS = ["13 µs", "105 µs", "839 µs"];
const WINDOW_LABELS_1G = ["105 µs", "839 µs", withDecimalMark("6.7 ms")];

export const windowLabels = (scale: WindowScale): readonly string[] =>
  scale === 8 ? WINDOW_LABELS_1G : WINDOW_LABELS;

export const BINS = binLabels(1).length;

export function binText(bin: number, scale: WindowScale): string {
  const label = binLabels(scale)[bin] ?? "";
  const text = withDecimalMark(label.replace(">=", "≥"));
  return text.endsWith("m") ? `${text.slice(0, -1)} ms` : `${text} µs`;
}

/** The least burst shown, in µs at 10 Gb/s: every burst, or from the end of each bin on. */
export const SHORTEST = [0, 13, 26, 52, 105, 210, 420, 839, 1678, 3355, 6711, 13422] as const;

export const shortestText = (place: number, scale: WindowScale): string =>
  place === 0 ? "Off" : binText(place - 1, scale).replace("<", "≥");
