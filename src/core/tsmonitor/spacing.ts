/** The spacing of one interface's frames, judged by the period that is measured on the way. */

import type { FrameSpacing, Spread, StatFigures } from "../shared/stability.ts";
import { Arrival } from "./arrival.ts";
import { Stat } from "./stats.ts";

/** Deltas that a first period is taken from. */
const CALIBRATE = 20;

export class Spacing {
  readonly stat: Stat;
  readonly #arrival = new Arrival();
  /** The last frame that was judged, and the one behind it, which the next one decides about. */
  #last: bigint | null = null;
  #waiting: bigint | null = null;
  /** The first frame of all has been let go: with none before it, a foreign one is not told. */
  #begun = false;
  /** The first idea of the period, ns; null while it is being found. */
  #ref: number | null = null;
  /** The frames that it is found from. */
  readonly #first: bigint[] = [];
  #lost = 0;
  #odd = 0;

  constructor(window: number) {
    this.stat = new Stat(window, { all: true });
  }

  /** Answers the delta that now belongs to the figures: it ends with the frame before this one. */
  arrive(ts: bigint): number | null {
    if (this.#ref === null) {
      this.#calibrate(ts);
      return null;
    }
    const waiting = this.#waiting;
    this.#waiting = ts;
    if (waiting === null) return null;
    const period = this.#period(this.#ref);
    // Timestamps are beyond what a double holds: only their differences are not.
    if (Math.abs(Number(ts - waiting)) >= 0.5 * period) return this.#judge(waiting, period);
    // One of the two is foreign. Without a frame before them nothing tells which.
    this.#odd++;
    if (this.#last === null) this.#waiting = null;
    else if (offPlace(waiting - this.#last, period) <= offPlace(ts - this.#last, period)) {
      this.#waiting = waiting;
    }
    return null;
  }

  #period(ref: number): number {
    return this.stat.n > 0 ? this.stat.mean : ref;
  }

  #judge(ts: bigint, period: number): number | null {
    const last = this.#last;
    if (this.#begun) this.#last = ts;
    this.#begun = true;
    if (last === null) return null;
    const d = Number(ts - last);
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

  /** Once the period is known, the frames that told it are judged like all others. */
  #calibrate(ts: bigint): void {
    this.#first.push(ts);
    const deltas = this.#firstDeltas();
    if (deltas.length < CALIBRATE) return;
    this.#ref = deltas.sort((a, b) => a - b)[CALIBRATE / 2] ?? 0;
    for (const each of this.#first.splice(0)) this.arrive(each);
  }

  #firstDeltas(): number[] {
    const frames = this.#first;
    const deltas = frames.slice(1).map((ts, i) => Number(ts - (frames[i] ?? ts)));
    return deltas.filter((delta) => delta > 0);
  }

  /** The timestamps take a step: no delta reaches across it. */
  interrupt(): void {
    this.#last = null;
    this.#waiting = null;
    this.#begun = false;
    this.#first.length = 0;
    this.#arrival.interrupt();
  }

  view(iface: number, bins: number, span: number, quantum: number): FrameSpacing {
    const { stat } = this;
    const period = stat.n > 0 ? stat.mean : null;
    return {
      iface,
      period,
      rate: period && 1e9 / period,
      calibrating: this.#ref === null ? this.#firstDeltas().length : null,
      calibrateOf: CALIBRATE,
      lost: this.#lost,
      odd: this.#odd,
      ...deviations(stat, period),
      hist: period === null ? null : stat.histogram(bins, period, quantum, true),
      tie: this.#arrival.view(span, bins, quantum),
    };
  }
}

/** How far a frame is from where one is due, in periods, by its time since a regular one. */
function offPlace(since: bigint, period: number): number {
  const periods = Number(since) / period;
  return Math.abs(periods - Math.round(periods));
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
