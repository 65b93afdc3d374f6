/** The reading: what one sample pass of the device host found out about one unit. */

import type { DetectorChoice, MicroburstReading } from "./microburst.ts";
import type { PerPort } from "./ports.ts";
import type { TunnelStatus } from "./tunnel.ts";
import type { DeviceFeatures } from "./unitrecords.ts";

/** An entry of a unit's event log. */
export interface Event {
  /** ms since the epoch */
  readonly at: number;
  readonly source: string;
  /** In English. */
  readonly message: string;
  /** The message with `{name}` placeholders for its figures; missing when it has none. */
  readonly template?: string;
  readonly figures?: Figures;
}

/** What stands for each placeholder, with a point as the decimal mark. */
export type Figures = Readonly<Record<string, string>>;

/** The negotiated state of a copper port. */
export interface CopperLink {
  /** 0 to 3 a live link at 10, 100, 1000 or 10000 Mb/s, 4 unknown, 5 down. */
  speed: number;
  /** 0 full, 1 half. */
  duplex: number;
}

export interface LinkReading {
  raw: number;
  a: boolean;
  b: boolean;
  rj45?: PerPort<CopperLink>;
}

export interface LinkClockReading {
  /** How long the port has been up, 0 while it is down. */
  upMs: number;
  /** How long its last outage lasted, 0 when none was seen. */
  lastDownMs: number;
}

/** The result of an automatic cable test: one entry per pair, A to D. */
export interface CableTestReading {
  status: readonly number[];
  lengthMeters: readonly number[];
  at: number;
  auto: true;
}

/** The state of the capture to disk. */
export interface CaptureStatus {
  running: boolean;
  highCache: boolean;
  usedCache: number;
  bytesWritten: number;
  bytesDropped: number;
  /** The device library's last result code. */
  error: number;
  maxCache: number;
  filesWritten: number;
}

export interface CaptureEnd {
  /** How it broke off, in English; null when it ended as it was asked to. */
  readonly failure: string | null;
}

/** The capture that runs on the unit, whichever program started it. */
export interface CaptureState {
  kind: "none" | "disk" | "memory";
  running: boolean;
  statsValid: boolean;
  startMs: number | null;
  atMs: number | null;
  sync: number;
  received: PerPort<number | null>;
  dropped: PerPort<number | null>;
  accepted: PerPort<number | null>;
}

export interface CaptureStateReading extends CaptureState {
  /** A memory capture whose program is gone. */
  orphan: boolean;
  /** Another program copies the unit's frames beside this, which no kind tells. */
  mirrored: boolean;
}

export interface GpsTime {
  hour: number;
  minute: number;
  second: number;
  year: number;
  month: number;
  day: number;
}

/** A receiver without a fix tells the epoch of the satellites' clock. */
export const isGpsTime = ({ year }: GpsTime): boolean => year >= 2000;

/** The timing board; a locked one is fitted, but was not available at the unit's start. */
export const BOARD = { available: 0, absent: 1, locked: 2 } as const;

export interface TimingStatus {
  /** One of `BOARD`. */
  boardState: number;
  /** 0 none, 1 2D, 2 3D. */
  fix: number;
  usedSats: number;
  gpsSats: number;
  gpsUsedSats: number;
  glonassSats: number;
  glonassUsedSats: number;
  galileoSats: number;
  galileoUsedSats: number;
  /** The three PPS states: 0 no, 1 yes, 2 unknown. */
  gpsPps: number;
  externalPps: number;
  timestampSync: number;
  /** Distance of the timestamps to their PPS in ns; meaningful while `timestampSync` is 1. */
  deviation: number;
  precision: number;
  timeSource: number;
  gpsTime: GpsTime;
}

/** Whether the board sees a PPS. Without one the deviation means nothing. */
export const hasReference = ({ boardState, gpsPps, externalPps }: TimingStatus): boolean =>
  boardState === BOARD.available && (gpsPps === 1 || externalPps === 1);

/**
 * A full reading holds a field only where the unit has it and the read got that far. A heartbeat
 * (`selfTest` true, whatever the cause) holds the links at most.
 */
export interface Reading extends MicroburstReading {
  id: number;
  /** ms since the epoch */
  at: number;

  selfTest?: true;
  slow?: true;
  updating?: true;
  /** Another program runs the unit's self test. */
  testedElsewhere?: boolean;

  tunnel?: TunnelStatus | null;
  /** In a reading without it the generator was not asked: it does what it did. */
  pktgen?: { running: boolean; sent: number };
  inline?: boolean;
  portsOff?: PerPort<boolean>;
  /** The unit's whole feature block, which other programs may have changed. */
  block?: DeviceFeatures;
  links?: LinkReading | null;
  rj45?: PerPort<CopperLink>;
  cableTest?: PerPort<CableTestReading | null>;
  cableTestRunning?: boolean;
  linkClock?: PerPort<LinkClockReading>;
  /** The counter bank: `counters.ts` names its slots. */
  counters?: readonly number[] | null;
  /** When they were counted, ms since the epoch. */
  countersAt?: number;
  /** The same by the unit's own clock, ns, where its bitstream tells. */
  countersStamp?: number;
  /** Frames the driver dropped. */
  dropped?: number;
  /** Per port true at 1 Gb/s, false at 10 Gb/s. */
  speedMode?: PerPort<boolean> | null;
  /** Per port whether an SFP module is present. */
  modules?: PerPort<boolean>;
  features?: DetectorChoice;
  /** Why the reading of the unit broke off. */
  error?: string;
  capture?: CaptureStatus | null;
  /** Another program began the capture to disk that runs. */
  othersCapture?: true;
  /** The captures to disk that ended since the last reading, however short they were. */
  captureEnds?: readonly CaptureEnd[];
  timing?: TimingStatus | null;
  captureState?: CaptureStateReading;
  log?: readonly Event[];
}
