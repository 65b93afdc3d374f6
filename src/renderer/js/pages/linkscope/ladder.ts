/**
 * The further looks of a deep scan. Each one takes longer and reaches a lower error rate: how the
 * opening closes on the way tells the jitter.
 */

import { sampleBits } from "./amounts.ts";
import { analyseLine } from "./analysis.ts";
import { qOfBer } from "./jitterfit.ts";
import type { DeepPoint, Eye, EyePoint } from "./records.ts";
import { FPGA, fpgaOf, type Scope, type ScopePort } from "./state.ts";
import { SHAPES, type Shape, type Sweep } from "./sweeps.ts";

const upTo = (last: number, step = 1) =>
  Array.from({ length: last / step + 1 }, (_, place) => place * step);

export function deepPlan(scope: Scope, port: ScopePort): Sweep[] {
  const fpga = fpgaOf(scope);
  const oneGig = port.oneGig ?? false;
  const looks = (shape: Shape, prescales: readonly number[]): Sweep[] =>
    prescales.map((ps) => ({ shape, ps, oneGig }));
  // builds without a sequencer leave the sweeping to the host, which has no time for whole grids
  if (fpga < FPGA.SEQUENCER) return looks("L", upTo(5));
  if (fpga < FPGA.LINES) return looks("33", upTo(5));
  // a look at 1 Gb/s takes four times as long, and its wide bit needs fewer of them
  const lines = looks("L", upTo(oneGig ? 7 : 10));
  if (fpga < FPGA.COLUMNS) return lines;
  return [...lines, ...looks("C", upTo(oneGig ? 6 : 8, 2))];
}

export function pointOf(eye: Eye): DeepPoint {
  if (eye.cols === SHAPES["33"].cols) return coarsePointOf(eye);
  const { floor, hOpen, leftUI, rightUI, sigmaL, sigmaR, cmpBits } = analyseLine(eye);
  const flanks = { left: leftUI, right: rightUI, sl: sigmaL, sr: sigmaR };
  return { ax: eye.cols === 1 ? "v" : "h", floor, open: hOpen, ...flanks, cmp: cmpBits };
}

/**
 * Between two looks the eye closes by less than a column of a coarse sweep. Its centre row tells where
 * within one it ends.
 */
function coarsePointOf(eye: Eye): DeepPoint {
  const last = eye.cols - 1;
  const start = ((eye.rows - 1) >> 1) * eye.cols;
  const pts = eye.pts.slice(start, start + eye.cols);
  const { floor, hOpen, leftUI, rightUI, cmpBits } = analyseLine({ ...eye, rows: 1, pts });
  const columnOf = (edge: number) => Math.round((edge + 0.5) * last);
  const [lo, hi] = [columnOf(leftUI), columnOf(rightUI)];
  const q = qOfBer(floor);
  const more = beyond(eye, q, pts[lo - 1], pts[lo - 2]) + beyond(eye, q, pts[hi + 1], pts[hi + 2]);
  return { ax: "h", floor, open: hOpen && hOpen + more / last, cmp: cmpBits };
}

/**
 * How much of the column behind its last clean one an eye is still open at this Q. The errors there and
 * one column further tell, since an edge moves evenly with Q.
 */
function beyond(eye: Eye, q: number, near?: EyePoint, far?: EyePoint): number {
  if (!near || !far) return 0;
  const qAt = ({ err, smp }: EyePoint) => qOfBer(err / (smp * sampleBits(eye)));
  const column = qAt(near) - qAt(far);
  return column > 0 ? Math.min(1, Math.max(0, 1 - (q - qAt(near)) / column)) : 0;
}
