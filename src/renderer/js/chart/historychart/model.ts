/** What a page tells a history chart. */

import type { Fold } from "../agechart/rings.ts";

export const STRIP_CLEAN = 1;
export const STRIP_DROPS = 2;

/** A stretch of time that was captured, in seconds since the epoch, and whether frames were lost. */
export interface CaptureSpan {
  readonly from: number;
  readonly to: number;
  readonly s: typeof STRIP_CLEAN | typeof STRIP_DROPS;
}

/** Everything but `fold` may be changed at any time: the next drawing uses it. */
export interface HistorySeries {
  /** Shown as it is: a page translates it. */
  name: string;
  /** "#rrggbb". */
  color: string;
  /** Filled down to the floor. */
  area?: boolean;
  dashed?: boolean;
  /** How samples are folded as they age; 'max' unless told. */
  readonly fold?: Fold;
  /** One layer of the stacked areas. */
  stack?: boolean;
  /** The index of the series up to which the band between the two is filled. */
  spanWith?: number;
  /** Draws nothing along a run of zeros. */
  hideZero?: boolean;
  /** Painted after all others. */
  front?: boolean;
  /** Goes on recording, and counts for the scale, but is neither drawn nor read. */
  hidden?: boolean;
  /** Has another unit than the ones that are shown: the scale is not made for it. */
  unscaled?: boolean;
  /** 1.8 pixels unless told. */
  width?: number;
}

export interface ChartMark<Payload = unknown> {
  /** Its place on the age axis. */
  readonly u: number;
  /** An 'event' is a line over the full height; any other mark a dot at `v`. */
  readonly kind?: "event" | "dot";
  readonly v?: number;
  readonly hot?: boolean;
  /** Said by the readout while the crosshair is at the mark. */
  readonly label?: string;
  /** For the page: it comes back with a click. */
  readonly payload?: Payload;
}

/** A limit that the data is read against. */
export interface ReferenceLine {
  readonly v: number;
  readonly label: string;
}

/** What the readout names. */
export interface Hovered<Payload = unknown> {
  readonly u: number;
  readonly mark: ChartMark<Payload> | null;
}

export interface HistoryOptions {
  readonly series?: HistorySeries[];
  /** The readout's text of a value; a whole number unless told. */
  readonly format?: (value: number, series: number) => string;
  /** A fixed top; automatic unless told. */
  readonly yMax?: number | null;
  /** The floor of a decade axis, 1 unless told. */
  readonly yMin?: number;
  readonly yLabel?: string;
  readonly refs?: readonly ReferenceLine[];
  /** Decades instead of a linear axis. */
  readonly logY?: boolean;
  /** The seconds in which the unit was captured, for the strip under the time axis. */
  readonly strip?: (() => readonly CaptureSpan[] | null | undefined) | null;
}
