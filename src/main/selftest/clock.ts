/** The unit's free-running clock, held against the host's. */

import { wording } from "../../core/shared/wording.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";
import { samplesOf } from "./samples.ts";
import type { TestRun } from "./testrun.ts";

/** Both clocks in ms. */
export interface ClockSample {
  readonly device: number;
  /** Half way through the read. */
  readonly host: number;
  /** How long the read took: the host knows its moment no better. */
  readonly spread: number;
}

const MIN_SAMPLES = 8;

export async function tClock(test: SelfTest, r: TestRun): Promise<void> {
  const samples = await samplesOf(test, { forMs: 12_000, everyMs: 1000 }, () => readClock(test));
  const [first] = samples;
  const count = `${samples.length} samples`;
  if (
    !r.check(wording("the device clock answers"), samples.length >= MIN_SAMPLES, count) ||
    !first
  ) {
    return;
  }
  reportSteps(r, samples);
  reportRate(r, first, samples.at(-1) ?? first);
}

function readClock({ dev }: SelfTest): ClockSample | null {
  // The read itself would ask this first now and then, and take twice its time.
  if (capture.flashWriter(dev.id)) return null;
  const before = performance.now();
  const ring = device.microburstRing(dev);
  const after = performance.now();
  return ring && { device: ring.nowMs, host: (before + after) / 2, spread: after - before };
}

/** From one sample to a later one. The unit counts in 32 bits, and a step back has to show as one. */
const elapsed = (from: ClockSample, to: ClockSample) => ({
  device: (to.device - from.device) | 0,
  host: to.host - from.host,
});

/** Samples closer to each other say nothing of a jump. */
const SHORTEST_MS = 50;
/** What an interval may be off beside the time its reads took. */
const TOLERANCE_MS = 20;

export function reportSteps(r: TestRun, samples: readonly ClockSample[]): void {
  let stepsBack = 0;
  let worst = { error: 0, allowance: 0 };
  samples.slice(1).forEach((sample, i) => {
    const before = samples[i] ?? sample;
    const passed = elapsed(before, sample);
    if (passed.device < 0) stepsBack++;
    if (passed.host <= SHORTEST_MS) return;
    const error = Math.abs(passed.device - passed.host);
    const allowance = sample.spread + before.spread + TOLERANCE_MS;
    if (error - allowance > worst.error - worst.allowance) worst = { error, allowance };
  });
  r.check(wording("the clock never runs backwards"), stepsBack === 0, `${stepsBack} steps back`);
  const [error, allowance] = [worst.error.toFixed(0), worst.allowance.toFixed(0)];
  r.note(
    wording("worst interval error"),
    `${error} ms, with ${allowance} ms of bus latency to allow for`,
  );
  r.checkOr(
    wording("no jumps between samples"),
    worst.error <= worst.allowance,
    `one interval was ${error} ms out and the bus explains only ${allowance} ms`,
  );
}

/** A crystal this far out is broken. */
const MAX_PPM = 5000;

export function reportRate(r: TestRun, first: ClockSample, last: ClockSample): void {
  const span = elapsed(first, last);
  const ppmOf = (ms: number) => (span.host > 0 ? (ms / span.host) * 1e6 : 0);
  const exact = ppmOf(span.device - span.host);
  const uncertainty = ppmOf((first.spread + last.spread) / 2);
  const ppm = Math.round(exact);
  const signed = `${ppm >= 0 ? "+" : ""}${ppm} ppm`;
  const resolved = `resolved to +-${uncertainty.toFixed(0)} ppm over ${(span.host / 1000).toFixed(1)} s`;
  r.note(wording("rate against the host clock"), `${signed}, ${resolved}`);
  r.checkOr(
    wording("rate is sane"),
    Math.abs(exact) < MAX_PPM + uncertainty,
    `${ppm} ppm - a crystal this far out would be a fault, not a tolerance`,
  );
  r.headline(`${signed} against the host clock`);
}
