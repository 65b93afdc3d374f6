/** What a swept eye says: how far it is open, how many errors there are, and a word for it. */

import { bandBits, sampleBits } from "./amounts.ts";
import {
  COUNTER_END,
  type Eye,
  type EyeAnalysis,
  type EyePoint,
  type FlankAnalysis,
  type Verdict,
} from "./records.ts";

/** The grades of a link, by the percentage of a bit still open at one error in 1e12. */
export const QUAL_ZONES = [
  { below: 10, word: "Critical", tone: "bad" },
  { below: 30, word: "Marginal", tone: "warn" },
  { below: 50, word: "Good", tone: "ok" },
  { below: 100, word: "Excellent", tone: "ok" },
] as const;

export const qualWord = (percent: number): Verdict =>
  QUAL_ZONES.find(({ below }) => percent < below)?.word ?? "Excellent";

/** Less of the voltage range leaves the receiver no level margin. */
export const V_COLLAPSED = 0.15;

/** The horizontal opening as a share of the one that an excellent link has. */
export const hNorm = ({ hOpen, oneGig }: Pick<EyeAnalysis, "hOpen" | "oneGig">): number =>
  hOpen / (oneGig ? 0.7 : 0.5);

const middle = (cells: number) => (cells - 1) >> 1;

/** Where an eye's clean part begins and ends along a line of its points. */
interface Opening {
  readonly lo: number;
  readonly hi: number;
  readonly centre: number;
  /** The last place on the line. */
  readonly last: number;
  /** From the first clean point to the last, as a share of the line. */
  readonly open: number;
}

const isClean = (point: EyePoint | undefined) => point?.err === 0;

function openingOf(line: readonly (EyePoint | undefined)[]): Opening {
  const centre = middle(line.length);
  const last = line.length - 1;
  let [lo, hi] = [centre, centre];
  if (isClean(line[centre])) {
    while (lo > 0 && isClean(line[lo - 1])) lo--;
    while (hi < last && isClean(line[hi + 1])) hi++;
  }
  return { lo, hi, centre, last, open: (hi - lo) / last };
}

const rowOf = ({ cols, pts }: Eye, row: number) => pts.slice(row * cols, (row + 1) * cols);

const columnOf = ({ cols, rows, pts }: Eye, column: number) =>
  Array.from({ length: rows }, (_, row) => pts[row * cols + column]);

/** Errors and bits where the receiver reads. A point that is missing there counts as an error. */
function centreOf(eye: Eye) {
  const { cols, rows, pts } = eye;
  const { err, smp } = pts[middle(rows) * cols + middle(cols)] ?? { err: 1, smp: 1 };
  return { err, bits: Math.max(1, smp * sampleBits(eye)) };
}

function verdictOf(centreErr: number, hOpen: number, vOpen: number, oneGig: boolean): Verdict {
  if (centreErr > 0 || hOpen === 0) return "Critical";
  const width = hNorm({ hOpen, oneGig });
  if (vOpen < V_COLLAPSED || width < 0.72) return "Marginal";
  return width < 1 ? "Good" : "Excellent";
}

/** For a whole grid. */
export function analyse(eye: Eye): EyeAnalysis {
  const across = openingOf(rowOf(eye, middle(eye.rows)));
  const down = openingOf(columnOf(eye, middle(eye.cols)));
  const { err, bits } = centreOf(eye);
  const oneGig = eye.oneGig ?? false;
  const height = down.hi - down.lo;
  return {
    hOpen: across.open,
    vOpen: down.open,
    ber: err / bits,
    floor: 1 / bits,
    centreErr: err,
    verdict: verdictOf(err, across.open, down.open, oneGig),
    cmpBits: bandBits(eye),
    oneGig,
    eq: eye.held ? "ref" : "adapted",
    hMid: ((across.lo + across.hi) / 2 - across.centre) / across.last,
    vAsym: height && (down.lo + down.hi - 2 * down.centre) / height,
    at: Date.now(),
  };
}

/** How well an edge's place is known: the more errors just beyond it, the better. */
function edgeSigma(beyond: EyePoint | undefined, last: number): number {
  const errors = beyond ? Math.max(1, beyond.err) : COUNTER_END;
  return (0.5 + 1 / Math.sqrt(errors)) / last;
}

/** For a single row or a single column: either way the points lie in one line. */
export function analyseLine(eye: Eye): FlankAnalysis {
  const { lo, hi, centre, last, open } = openingOf(eye.pts);
  return {
    floor: 1 / centreOf(eye).bits,
    hOpen: open,
    leftUI: (lo - centre) / last,
    rightUI: (hi - centre) / last,
    sigmaL: edgeSigma(eye.pts[lo - 1], last),
    sigmaR: edgeSigma(eye.pts[hi + 1], last),
    cmpBits: bandBits(eye),
    oneGig: eye.oneGig ?? false,
    at: Date.now(),
  };
}
