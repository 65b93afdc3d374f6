/** The spacing of one interface's frames, judged by the period that is measured on the way. */

import type { FrameSpacing, Spread, StatFigures } from "../shared/stability.ts";
import { Arrival } from "./arrival.ts";
import { Stat } from "./stats.ts";

/** Deltas that a first period is taken from. */
const CALIBRATE = 20;

export class Spacing {
  readonly stat: Stat;
  #arrival = new Arrival();
  #last: bigint | null = null;
  /** The first idea of the period, ns; null while it is being found. */
  #ref: number | null = null;
  #calib: number[] = [];
  #lost = 0;
  #odd = 0;

  constructor(window: number) {
    this.stat = new Stat(window, { all: true });
  }

  /** Answers the delta from the frame before when it belongs to the figures. */
  arrive(ts: bigint): number | null {
    const last = this.#last;
    this.#last = ts;
    if (last === null) return null;
    // Timestamps are beyond what a double holds: only their differences are not.
    const d = Number(ts - last);
    if (this.#ref === null) {
      this.#calibrate(d);
      return null;
    }
    const period = this.stat.n > 0 ? this.stat.mean : this.#ref;
    if (d > 1.5 * period) {
      const steps = Math.round(d / period);
      this.#lost += steps - 1;
      this.#arrival.push(ts, steps, this.stat);
      return null;
    }
    if (d < 0.5 * period) {
      this.#odd++;
      return null;
    }
    this.#arrival.push(ts, 1, this.stat);
    this.stat.add(d);
    return d;
  }

  #calibrate(d: number): void {
    if (d > 0) this.#calib.push(d);
    if (this.#calib.length < CALIBRATE) return;
    const ref = this.#calib.toSorted((a, b) => a - b)[CALIBRATE / 2] ?? 0;
    this.#ref = ref;
    for (const each of this.#calib) {
      if (each > 0.5 * ref && each < 1.5 * ref) this.stat.add(each);
    }
  }

  /** The timestamps take a step: no delta reaches across it, and no line through the arrivals. */
  interrupt(): void {
    this.#last = null;
    this.#arrival = new Arrival();
  }

  view(iface: number, bins: number, span: number, quantum: number): FrameSpacing {
    const { stat } = this;
    const period = stat.n > 0 ? stat.mean : null;
    return {
      iface,
      period,
      rate: period && 1e9 / period,
      calibrating: this.#ref === null ? this.#calib.length : null,
      calibrateOf: CALIBRATE,
      lost: this.#lost,
      odd: this.#odd,
      ...deviations(stat, period),
      hist: period === null ? null : stat.histogram(bins, period, quantum, true),
      tie: this.#arrival.view(span, bins, quantum),
    };
  }
}

/** The figures as deviations from a period. */
export function deviations(stat: Stat, period: number | null): Spread {
  const less = (figures: StatFigures | null): StatFigures | null => {
    if (figures === null || period === null) return null;
    const { min, max, mean } = figures;
    return { ...figures, min: min - period, max: max - period, mean: mean - period };
  };
  return { window: less(stat.window()), overall: less(stat.overall()) };
}
