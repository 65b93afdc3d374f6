/** The timestamps that a unit latches at the edges of its second references. */

import type {
  PairKey,
  PairOffset,
  Reference,
  ReferencePhase,
  StatFigures,
} from "../shared/stability.ts";
import { phaseNs, Stat } from "./stats.ts";

const SECOND_NS = 1e9;
/** An edge every second: an hour of them. */
const HOUR = 3600;
/** More edges than that between two reads say nothing of the clock any more. */
const MOST_EDGES = 3;
/** Two references whose edges were read so close together belong to one second. */
const SAME_SECOND_MS = 1100;

/** How many bytes the latch has: a number before and after the timestamp tells a torn read. */
export const LATCH_BYTES = 10;

const PAIRS: readonly (readonly [PairKey, a: Reference, b: Reference])[] = [
  ["gps-host", "gps", "host"],
  ["ext-gps", "ext", "gps"],
  ["ext-host", "ext", "host"],
];

class ReferenceState {
  readonly stat: Stat;
  /** The timestamps' clock against the reference, ppm. */
  readonly clock: Stat;
  /** The number of the last edge read, and of the last one whose time counts. */
  seq: number | null = null;
  /** The next edge read may be from before the run, or before the timestamps took a step. */
  isOld = true;
  prevSeq: number | null = null;
  ts: bigint | null = null;
  phase: number | null = null;
  /** ms since the process began. */
  at = 0;

  constructor(window: number) {
    this.stat = new Stat(window);
    this.clock = new Stat(window, { all: true, grain: 0.0001 });
  }
}

class PairState {
  readonly stat: Stat;
  used: readonly [number | null, number | null] = [null, null];

  constructor(window: number) {
    this.stat = new Stat(window);
  }
}

export class Latches {
  readonly #states: Record<Reference, ReferenceState>;
  readonly #pairs: Record<PairKey, PairState>;

  constructor(window: number) {
    const size = Math.min(window, HOUR);
    const reference = () => new ReferenceState(size);
    const pair = () => new PairState(size);
    this.#states = { host: reference(), gps: reference(), ext: reference() };
    this.#pairs = { "gps-host": pair(), "ext-gps": pair(), "ext-host": pair() };
  }

  /** What was read of a reference's latch, and when, in ms since the process began. */
  take(key: Reference, latch: readonly number[] | null, at = performance.now()): void {
    const seq = latch?.[0];
    const state = this.#states[key];
    if (!latch || seq === undefined || latch.length < LATCH_BYTES) return;
    if (seq !== latch[LATCH_BYTES - 1] || seq === state.seq) return;
    state.seq = seq;
    if (state.isOld) {
      state.isOld = false;
      return;
    }
    const ts = Buffer.from(latch).readBigUInt64LE(1);
    if (state.ts !== null && state.prevSeq !== null) {
      const edges = (seq - state.prevSeq) & 0xff;
      const perSecond = Number(ts - state.ts) / edges;
      if (edges <= MOST_EDGES) state.clock.add((perSecond - SECOND_NS) / 1000);
    }
    Object.assign(state, { ts, prevSeq: seq, phase: phaseNs(ts), at });
    state.stat.add(phaseNs(ts));
  }

  /** Each edge is compared once with the other reference's of the same second. */
  comparePairs(): void {
    for (const [key, first, second] of PAIRS) {
      const pair = this.#pairs[key];
      const [a, b] = [this.#states[first], this.#states[second]];
      if (a.phase === null || b.phase === null) continue;
      if (a.seq === pair.used[0] || b.seq === pair.used[1]) continue;
      if (Math.abs(a.at - b.at) > SAME_SECOND_MS) continue;
      pair.used = [a.seq, b.seq];
      const d = a.phase - b.phase;
      if (d >= SECOND_NS / 2) pair.stat.add(d - SECOND_NS);
      else pair.stat.add(d < -SECOND_NS / 2 ? d + SECOND_NS : d);
    }
  }

  /** The timestamps take a step: what was latched before it is compared with nothing after it. */
  interrupt(): void {
    for (const state of Object.values(this.#states)) {
      state.phase = null;
      state.ts = null;
      state.isOld = true;
    }
  }

  signal(key: Reference, seen: boolean, bins: number, quantum: number): ReferencePhase {
    const { stat, clock, phase, seq } = this.#states[key];
    // One clock of the counter in a second, in ppm.
    const grain = quantum / 1000;
    return {
      present: key === "host" ? seq !== null : seen,
      last: phase,
      ...spread(stat),
      hist: stat.histogram(bins, 0, quantum),
      clock: { ...spread(clock), hist: clock.histogram(bins, 0, grain, true, grain) },
    };
  }

  pairs(bins: number, quantum: number): Record<PairKey, PairOffset> {
    const told = PAIRS.map(([key, a, b]) => {
      const { stat } = this.#pairs[key];
      return [key, { a, b, ...spread(stat), hist: stat.histogram(bins, 0, quantum) }];
    });
    return Object.fromEntries(told);
  }
}

const spread = (stat: Stat): { window: StatFigures | null; overall: StatFigures | null } => ({
  window: stat.window(),
  overall: stat.overall(),
});
