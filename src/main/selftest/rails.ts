/** The FPGA's supply rails and its temperature. */

import type { PowerMonitor } from "../../core/shared/unitrecords.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";
import { samplesOf } from "./samples.ts";
import type { TestRun } from "./testrun.ts";

/**
 * Narrowed to the four values that are judged, so that `reportRails` can also take readings that
 * lack the rest of a `PowerMonitor` record.
 */
export type Supply = Pick<PowerMonitor, "tempC" | "vccint" | "vccaux" | "vccbram">;

/**
 * A reading every 200 ms over 6 s makes about 30, so a monitor that answers a fifth of the time
 * still gets judged.
 */
const MIN_SAMPLES = 6;

export async function tXadc(test: SelfTest, r: TestRun): Promise<void> {
  const often = { forMs: 6000, everyMs: 200 };
  const readings = await samplesOf(test, often, () => device.xadc(test.dev));
  const count = readings.length;
  // Returning here also keeps an empty list away from `spread`, where the mean would be 0 / 0,
  // which is NaN, and the minimum Infinity.
  if (!r.check(wording("the supply monitor answers"), count >= MIN_SAMPLES, `${count} samples`)) {
    return;
  }
  reportRails(r, readings);
  const temperature = spread(readings, "tempC").mean.toFixed(1);
  r.headline(`${temperature} C, VCCINT ${spread(readings, "vccint").mean.toFixed(3)} V`);
}

interface Rail {
  readonly name: string;
  readonly field: Exclude<keyof Supply, "tempC">;
  /** From here on it is there at all. */
  readonly presentFrom: number;
  /**
   * Left out for a rail whose nominal voltage depends on the build. Such a rail is judged by its
   * presence and steadiness alone.
   */
  readonly range?: readonly [low: number, high: number];
}

/** The core rails follow the FPGA build: only the auxiliary one has a voltage of its own. */
const RAILS: readonly Rail[] = [
  { name: "VCCINT", field: "vccint", presentFrom: 0.6 },
  { name: "VCCAUX", field: "vccaux", presentFrom: 1.6, range: [1.71, 1.89] },
  { name: "VCCBRAM", field: "vccbram", presentFrom: 0.6 },
];

/**
 * Both limits are exclusive and compared before rounding: a peak of 89.96 passes, although its
 * text reads 90.0, and a peak of exactly 90 fails.
 */
const COLDEST = -5;
const HOTTEST = 90;
/** V from peak to peak. */
const MAX_RIPPLE = 0.03;
/** Of its own mean. */
const MAX_DRIFT = 0.03;

/** What the readings say, each name opening with the prefix. */
export function reportRails(r: TestRun, readings: readonly Supply[], prefix = ""): void {
  const heat = spread(readings, "tempC");
  const [mean, min, max] = [heat.mean, heat.min, heat.max].map((value) => value.toFixed(1));
  r.note(`${prefix}die temperature`, `${mean} C (${min} to ${max})`);
  const isBearable = heat.max < HOTTEST && heat.min > COLDEST;
  r.check(`${prefix}die temperature within range`, isBearable, `${max} C peak`);
  for (const rail of RAILS) reportRail(r, rail, readings, prefix);
}

function reportRail(
  r: TestRun,
  { name, field, presentFrom, range }: Rail,
  readings: readonly Supply[],
  prefix: string,
): void {
  const { min, max, mean } = spread(readings, field);
  // Without the rounding, 1.03 - 1 gives slightly more than 0.03 in floating point, and a ripple
  // of exactly 30 mV would fail.
  const ripple = rounded(max - min);
  const rippleText = `${(ripple * 1000).toFixed(0)} mV peak to peak`;
  r.note(`${prefix}${name}`, `${mean.toFixed(3)} V, ${rippleText}`);
  r.check(`${prefix}${name} is present`, min >= presentFrom, `${min.toFixed(3)} V`);
  if (range) {
    const [low, high] = range;
    const found = `${min.toFixed(3)} to ${max.toFixed(3)} V, expected ${low} to ${high}`;
    r.check(`${prefix}${name} in range`, min >= low && max <= high, found);
  }
  // The larger distance from the mean, as a share of it. Readings from 0.615 to 0.64 V with a mean
  // of 0.62 pass the ripple limit at 25 mV, yet drift by 0.02 / 0.62, about 3.2 %, and fail. A
  // mean of zero or less counts as 100 %, which avoids the division and fails the check.
  const drift = mean > 0 ? Math.max(max - mean, mean - min) / mean : 1;
  r.check(
    `${prefix}${name} steady`,
    ripple <= MAX_RIPPLE && drift < MAX_DRIFT,
    `${rippleText}, ${(drift * 100).toFixed(1)} % of its own mean`,
  );
}

/** The monitor's four decimals, without what the subtraction left behind them. */
const rounded = (volts: number) => Math.round(volts * 10_000) / 10_000;

/**
 * Needs at least one reading, which the caller has to see to.
 */
function spread(readings: readonly Supply[], field: keyof Supply) {
  const values = readings.map((reading) => reading[field]);
  const mean = values.reduce((sum, value) => sum + value, 0) / values.length;
  return { min: Math.min(...values), max: Math.max(...values), mean };
}
