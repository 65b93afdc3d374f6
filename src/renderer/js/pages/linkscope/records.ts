/** What a scan's stages hand on: counts, then figures, then what a card shows and a link keeps. */

/** Where a point's counters stop, that of its errors and that of its samples. */
export const COUNTER_END = 65535;

export interface EyePoint {
  /** Up to `COUNTER_END`. */
  readonly err: number;
  /** Words that were compared, before the prescale's factor. */
  readonly smp: number;
}

/**
 * A swept eye: a whole grid, one row of it (a line) or one column. Points lie row by row from the
 * highest voltage, each row from the earliest phase; those that a sweep left out are missing.
 */
export interface Eye {
  readonly cols: number;
  readonly rows: number;
  /** The prescale: each step doubles the time a point is looked at. */
  readonly ps: number;
  /** Swept at 1 Gb/s; at 10 Gb/s otherwise. */
  readonly oneGig?: boolean;
  /** The equalisers were held at the setting that puts all eyes on one scale. */
  readonly held?: boolean;
  readonly pts: readonly (EyePoint | undefined)[];
}

/** An eye, or a band of its rows, as the unit sent it. */
export interface EyeFrame extends Eye {
  /** The unit's own number of the pipe that swept: 0, or any other for the second. */
  readonly port: number;
  /** The place of the first row in the whole grid of `total` rows. */
  readonly row0: number;
  readonly total: number;
  /** Each frame has a number of its own, bands included. */
  readonly seq: number;
  readonly pts: readonly EyePoint[];
}

/** How the receivers' equalisers were set. */
export type EqualiserMode = "ref" | "adapted";

export type Verdict = "Critical" | "Marginal" | "Good" | "Excellent";

/** Openings and offsets are shares of a bit, or of the sampler's whole voltage range. */
export interface EyeAnalysis {
  readonly hOpen: number;
  readonly vOpen: number;
  /** The error rate where the receiver reads, and the lowest one that the sweep could see there. */
  readonly ber: number;
  readonly floor: number;
  readonly centreErr: number;
  readonly verdict: Verdict;
  /** Bits compared over the whole eye. */
  readonly cmpBits: number;
  readonly oneGig: boolean;
  readonly eq: EqualiserMode;
  /** How far the clean part's middle lies behind the centre. */
  readonly hMid: number;
  /** From -1 to 1; above 0 when the eye reaches further down than up. */
  readonly vAsym: number;
  /** Milliseconds since the epoch. */
  readonly at: number;
}

/** Both edges of a line or column, as shares of its axis; a column's left is its top. */
export interface FlankAnalysis {
  readonly floor: number;
  readonly hOpen: number;
  readonly leftUI: number;
  readonly rightUI: number;
  readonly sigmaL: number;
  readonly sigmaR: number;
  readonly cmpBits: number;
  readonly oneGig: boolean;
  readonly at: number;
}

/** One look of a deep scan; a whole grid has no flanks of its own. */
export interface DeepPoint {
  /** Along the time axis or the voltage axis. */
  readonly ax: "h" | "v";
  readonly floor: number;
  readonly open: number;
  readonly left?: number;
  readonly right?: number;
  readonly sl?: number;
  readonly sr?: number;
  readonly cmp: number;
}

/** Jitter in picoseconds, rounded as it is shown. */
export interface JitterFit {
  readonly rj: number;
  readonly dj: number;
  readonly tj: number;
  /** Percent of a bit still open at one error in 1e12. */
  readonly pe: number;
  /** The least that the sweep resolves. */
  readonly stepPs: number;
  readonly rjFloor: number;
  /** The figure is below that, and only an upper bound. */
  readonly rjBound: boolean;
  readonly djBound: boolean;
  /** The deepest error rate that was measured. */
  readonly floor: number;
  /** Noise of the upper and lower edge, and what is left between them, in percent of the range. */
  readonly sigT?: number;
  readonly sigB?: number;
  readonly vMargin?: number;
}

/** What the quality rule shows. */
export interface QualityMarks {
  readonly pe: number;
  readonly band: number;
  readonly floorTxt: string;
}

/** The opening over Q, as measured and as the line a + b q through it. */
export interface BathtubPlot {
  readonly P: readonly { readonly q: number; readonly o: number }[];
  readonly a: number;
  readonly b: number;
  /** Q at one error in 1e12, and the opening left there. */
  readonly Q12: number;
  readonly open12: number;
}

/** A link's last deep scan, as the window keeps it. */
export interface DeepResult extends BathtubPlot {
  readonly text: string;
  readonly tip: string;
  readonly ber: string;
  readonly fit: JitterFit;
  readonly at: number;
}

/** The eye that a link's later scans are compared with, as the window keeps it. */
export interface Baseline {
  readonly hOpen: number;
  readonly vOpen: number;
  readonly ber: number;
  readonly floor: number;
  readonly at: number;
  /** A scan compares only with a reference of its own kind. The first ones did not keep their speed. */
  readonly eq: EqualiserMode;
  readonly oneGig?: boolean;
  readonly dj?: number;
  readonly rj?: number;
  readonly tj?: number;
  readonly pe?: number;
}

/** All that is known of a port's eye; each scan replaces its own part. */
export interface PortFindings {
  /** Names the link in the window's storage: "<MAC, or else id, of the unit>.<0 or 1>". */
  readonly link: string;
  /** The port runs at 1 Gb/s now, and not at 10; null until a reading tells. */
  oneGig: boolean | null;
  /** The last grid, and what it says. */
  lastEye: Eye | null;
  last: EyeAnalysis | null;
  jitFit: JitterFit | null;
  qual: QualityMarks | null;
  bathtub: BathtubPlot | null;
  /** The module's receive power in dBm, if it tells. */
  rxNow: number | null;
  /** Receive errors since the FPGA was loaded. */
  pcsErr: number;
}
