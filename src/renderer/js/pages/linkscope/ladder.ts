/**
 * The further looks of a deep scan. Each one takes longer and reaches a lower error rate: how the
 * opening closes on the way tells the jitter.
 */

import { analyse, analyseLine } from "./analysis.ts";
import type { DeepPoint, Eye } from "./records.ts";
import { FPGA, fpgaOf, type Scope, type ScopePort } from "./state.ts";
import type { Shape, Sweep } from "./sweeps.ts";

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
  if (eye.rows > 1 && eye.cols > 1) {
    const { floor, hOpen, cmpBits } = analyse(eye);
    return { ax: "h", floor, open: hOpen, cmp: cmpBits };
  }
  const { floor, hOpen, leftUI, rightUI, sigmaL, sigmaR, cmpBits } = analyseLine(eye);
  const flanks = { left: leftUI, right: rightUI, sl: sigmaL, sr: sigmaR };
  return { ax: eye.cols === 1 ? "v" : "h", floor, open: hOpen, ...flanks, cmp: cmpBits };
}
