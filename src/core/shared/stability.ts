/** How steady a unit's timestamps are, as the device host measures it and the window draws it. */

import type { SyncSource } from "./unitrecords.ts";

export interface StatFigures {
  n: number;
  min: number;
  max: number;
  mean: number;
  sd: number;
}

export interface StatHistogram {
  /** The lower edge of the first bin. */
  first: number;
  step: number;
  counts: number[];
  /** What a normal distribution of the same figures puts into each bin. */
  expected: number[];
  below: number;
  above: number;
}

/** What a run measures; it stays the same for as long as the run lasts. */
export interface MonitorConfig {
  /** Frames per second on each sending port. */
  rate: number;
  /** Which of the generator's ports send. */
  ports: "both" | "a" | "b";
  /** Keeps a PPS from taking the timestamps over from the host's tick. */
  holdTakeover: boolean;
  /** How many deltas the rolling window holds. */
  window: number;
  /** Without it only the second references are measured. */
  capture: boolean;
}

export interface MonitorRequest extends Partial<MonitorConfig> {
  /** The unit whose generator sends the traffic; null when it comes from elsewhere. */
  genId?: number | null;
}

/** A value that was measured, over the last of its samples and over all; null before the first. */
export interface Spread {
  window: StatFigures | null;
  overall: StatFigures | null;
}

/** One that is drawn, too. */
export interface DrawnSpread extends Spread {
  hist: StatHistogram | null;
}

/** The lowest and highest frame of a second, ns from its place at a constant rate. */
export interface ArrivalStep {
  t: number;
  lo: number;
  hi: number;
}

/** The frames of one interface against a constant rate, over the latest seconds. */
export interface ArrivalView {
  seconds: number;
  period: number;
  frames: number;
  min: number;
  max: number;
  peakToPeak: number;
  sd: number;
  band: ArrivalStep[];
  /** Of the whole run. */
  hist: StatHistogram | null;
  overall: (StatFigures & { seconds: number }) | null;
}

/** The spacing of one interface's frames; the figures are deviations from its period, ns. */
export interface FrameSpacing extends DrawnSpread {
  iface: number;
  /** ns, as measured; null before the first accepted delta. */
  period: number | null;
  /** Frames per second. */
  rate: number | null;
  /** The deltas collected so far; null once there are enough to tell lost frames by. */
  calibrating: number | null;
  calibrateOf: number;
  lost: number;
  /** Deltas too short for the regular traffic. */
  odd: number;
  tie: ArrivalView | null;
}

/** What marks the seconds: the host's tick, the GPS receiver's PPS, the external PPS. */
export type Reference = "host" | "gps" | "ext";

/** Where the edges of one reference fall on the scale of the timestamps, ns. */
export interface ReferencePhase extends DrawnSpread {
  present: boolean;
  last: number | null;
  /** The frequency of the timestamps' clock against it, ppm. */
  clock: DrawnSpread;
}

export type PairKey = "gps-host" | "ext-gps" | "ext-host";

/** How far the edges of `a` are behind those of `b`, ns. */
export interface PairOffset extends DrawnSpread {
  a: Reference;
  b: Reference;
}

export interface StabilitySnapshot {
  running: boolean;
  /** Why the last step failed, or what keeps the run from measuring. */
  error: string | null;
  /** Since the start or the last reset. */
  seconds: number;
  config: MonitorConfig;
  /** The unit latches its timestamp at the edges of the references. */
  latches: boolean;
  /** One clock of the counter that stamps the frames, ns. */
  quantum: number;
  source: {
    ppsDetected: boolean;
    extDetected: boolean;
    locked: boolean;
    gpsTakeover: boolean;
    gpsSeen: boolean;
    extSeen: boolean;
    ntpMode: boolean;
  };
  sync: SyncSource;
  frames: FrameSpacing[];
  signals: Record<Reference, ReferencePhase>;
  pairs: Record<PairKey, PairOffset>;
  /** The spacing while the timestamps followed each source, as deviations from `period`. */
  adjust: { period: number | null } & Record<SyncSource["key"], Spread>;
}
