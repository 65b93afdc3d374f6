/**
 * What a reading says about the microburst detectors of a 10 Gb/s unit. The figures come from the
 * unit's stream blocks, or on older bitstreams from its detector registers; where one of the two
 * roads cannot give a field, the field is optional here. Port A comes before port B in every pair.
 */

export interface MicroburstReading {
  stream?: StreamState;
  microburst?: [DetectorStatus | null, DetectorStatus | null];
  /** The clock, in ms, that the running `wireBytes` counters refer to. */
  microburstAt?: number;
  /** The newest second of each port. */
  summary?: [SecondSummary | null, SecondSummary | null];
  /** Every second taken since the last reading, oldest first. */
  summaries?: [SecondSummary[], SecondSummary[]];
  senders?: SenderEntry[];
  events?: BurstEvent[];
  ring?: BurstRing;
}

/** How the unit's stream of statistics and detector blocks stands. */
export type StreamState =
  | { unsupported: true; driver?: true }
  | { bytes: number; sections: number; resyncs: number }
  | { error: string };

/** The detector each port was asked to run. */
export interface DetectorChoice {
  microburst: [boolean, boolean];
}

export interface DetectorStatus {
  enabled: boolean;
  link1g: boolean;
  active: boolean;
  sequence: number;
  /** A running 32-bit counter: differences are taken modulo 2^32. */
  wireBytes: number;
  bytesPerClock: number;
  linkBytesPerClock: number;
  /** 8 where the peak windows and duration bins last eight times longer, at 1 Gb/s. */
  windowScale: 1 | 8;
  saturatedClocks: number;
  /** Backlog per forwarding tier: 93.75, 50, 25 and 10 % of the link. */
  tierPeakBytes: number[];
  windowPeakBytes: number[];
  windowPct: number[];
  peakPct: number;
  fromStream?: true;
  /** The user has the port measured against 1 Gb/s. Absent where the unit does not say. */
  forced?: boolean;
}

/** A gap count that stands for itself and everything above it. */
export const SATURATED_GAP = 0xffff;

/** The unit counts idle bytes; the standard's gap begins one earlier, with the terminate byte. */
export const standardGap = (idleBytes: number): number => Math.min(idleBytes + 1, SATURATED_GAP);

/** One finished second of one port. */
export interface SecondSummary {
  /** The second's number; wraps at 16 bits. */
  sequence: number;
  bursts: number;
  saturatedClocks: number;
  bytes: number;
  packets: number;
  peakBytes: number;
  deepestBacklog: number;
  longestClocks: number;
  wireBytes: number;
  /** Bursts by duration: the first bin under 2048 clocks, each next one twice as long. */
  hist: number[];
  saturatedPercent: number;
  linkLoadPercent: number;
  /** Over each peak window; absent when the unit has no such count. */
  winPeakBytes?: number[];
  /** Inter-frame gaps in bytes as the standard counts them; absent when the unit has no such count. */
  ifgMin?: number | null;
  ifgMax?: number;
  ifgShort?: number;
  ifgGaps?: number;
  /** The unit's time counter, ns. */
  ts?: number;
  fromStream?: true;
}

/** Who sent the bursts of one finished second of one port. */
export interface SenderEntry {
  port: number;
  at: number;
  valid: true;
  depth: number;
  sequence: number;
  unattributed: number;
  live: number;
  entries: SenderRow[];
  /** The unit's time counter, ns; absent on older bitstreams. */
  ts?: number;
}

export interface SenderRow {
  /** Several senders at once, none dominant. */
  multi: boolean;
  hasIp: boolean;
  isIpv4: boolean;
  mac: string;
  ip: string | null;
  bursts: number;
  satSum: number;
  satMin: number;
  satMax: number;
  bytesSum: number;
  bytesMin: number;
  bytesMax: number;
  clocksSum: number;
  /** The sender's hardest-pushing burst. */
  maxLoadBytes: number;
  maxLoadClocks: number;
}

export interface BurstEvent {
  number: number;
  port: number;
  ageMs: number;
  complete: boolean;
  truncated: boolean;
  link1g: boolean;
  count: number;
  total: number;
  saturatedClocks: number;
  missed: number;
  merged: number;
  clocks: number;
  bytes: number;
  packets: number;
  peakBytes: number;
  senders: BurstSender[];
}

export interface BurstSender {
  mac: string;
  ip: string | null;
  hasIp: boolean;
  bytes: number;
  packets: number;
}

/** The unit's own ring of recorded bursts. */
export interface BurstRing {
  written: number[];
  lost: number[];
  depth: number;
  pollMs: number;
  mergeMs: number;
  nowMs: number;
}
