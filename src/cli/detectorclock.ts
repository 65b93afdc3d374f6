import { MB_CLOCK_NS } from "../main/device/detector.ts";

export function tenths(value: number): number {
  return Math.round(value * 10) / 10;
}

/** Clocks of the microburst detector in µs, to a tenth. */
export function microseconds(clocks: number): number {
  return tenths((clocks * MB_CLOCK_NS) / 1000);
}
