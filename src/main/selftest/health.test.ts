/*
 * Feeds hand-made readings to the rail, clock and receiver checks, so no unit is needed. The table
 * cases give each check a fresh TestRun and compare its failed checks, texts included, with the
 * expected list; an empty list means that nothing failed. The PCS case compares the returned
 * counts directly.
 */
import { expect, it } from "vitest";
import type { Check } from "../../core/shared/selftest.ts";
import { type ClockSample, reportRate, reportSteps } from "./clock.ts";
import { reportRails, type Supply } from "./rails.ts";
import { errorsSince } from "./receivers.ts";
import { TestRun } from "./testrun.ts";

const faultsIn = ({ checks }: { checks: readonly Check[] }) =>
  checks.flatMap(({ name, ok, detail }) => (ok ? [] : `${name}: ${detail}`));

/**
 * Each case lays its partial readings over these values, so only the fields that it names can
 * bring a fault.
 */
const SOUND: Supply = { tempC: 48, vccint: 0.97, vccaux: 1.8, vccbram: 0.97 };

it.each<[string, Partial<Supply>[], string[]]>([
  ["sound", [{ vccint: 0.955 }, { vccint: 0.985 }], []],
  ["too low", [{ vccaux: 1.7 }], ["VCCAUX in range: 1.700 to 1.700 V, expected 1.71 to 1.89"]],
  [
    "unsteady",
    [{ vccaux: 1.8 }, { vccaux: 1.84 }],
    ["VCCAUX steady: 40 mV peak to peak, 1.1 % of its own mean"],
  ],
  [
    "absent",
    [{ vccbram: 0 }],
    ["VCCBRAM is present: 0.000 V", "VCCBRAM steady: 0 mV peak to peak, 100.0 % of its own mean"],
  ],
  ["hot", [{ tempC: 90 }], ["die temperature within range: 90.0 C peak"]],
])("a supply that is %s", (_, readings, faults) => {
  const r = new TestRun();
  reportRails(
    r,
    readings.map((reading) => ({ ...SOUND, ...reading })),
  );
  expect(faultsIn(r)).toEqual(faults);
});

/** A second apart on the host's clock, and each read in 10 ms. */
const ticks = (...device: number[]): ClockSample[] =>
  device.map((ms, i) => ({ device: ms >>> 0, host: 5000 + 1000 * i, spread: 10 }));

// The host moves 1000 ms per sample. In "jumps ahead" one device interval is 1500, so 500 out, and
// 3500 against 3000 ms overall makes 166667 ppm. In "steps back" the interval is -1, so 1001 out,
// and 1999 against 3000 makes -333667 ppm.
it.each<[string, number[], string[]]>([
  ["keeps time", [0, 1030, 1990, 3000], []],
  ["overflows its 32 bits", [-1500, -500, 500, 1500], []],
  [
    "jumps ahead",
    [0, 1000, 2500, 3500],
    [
      "no jumps between samples: one interval was 500 ms out and the bus explains only 40 ms",
      "rate is sane: 166667 ppm - a crystal this far out would be a fault, not a tolerance",
    ],
  ],
  [
    "steps back",
    [-500, 500, 499, 1499],
    [
      "the clock never runs backwards: 1 steps back",
      "no jumps between samples: one interval was 1001 ms out and the bus explains only 40 ms",
      "rate is sane: -333667 ppm - a crystal this far out would be a fault, not a tolerance",
    ],
  ],
])("a clock that %s", (_, device, faults) => {
  const r = new TestRun();
  const samples = ticks(...device);
  const [first, last] = [samples[0], samples.at(-1)];
  reportSteps(r, samples);
  if (first && last) reportRate(r, first, last);
  expect(faultsIn(r)).toEqual(faults);
});

it("PCS errors are counted across the overflow of their 16 bits", () => {
  const reading = (a: number, b: number) => ({
    locked: [true, true] as [boolean, boolean],
    errors: [a, b] as [number, number],
  });
  // From 65530 it takes 6 to reach 65536, where the count starts again at 0, and 4 more make 10.
  // The second port stands still and must give 0.
  expect(errorsSince(reading(65_530, 3), reading(4, 3))).toEqual([10, 0]);
});
