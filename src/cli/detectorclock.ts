import { clocksToUs } from "../core/shared/detectorclock.ts";

export function tenths(value: number): number {
  return Math.round(value * 10) / 10;
}

/** Clocks of the microburst detector in µs, to a tenth. */
export function microseconds(clocks: number): number {
  return tenths(clocksToUs(clocks));
}
