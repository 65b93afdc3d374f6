/** Rates and durations of the generator's traffic, as its plan and its summary write them. */

import { plainNumber } from "../chart/numbers.ts";
import { fixed } from "../locale.ts";

/** `decimals` are those of Mb/s and kb/s. */
export function fmtBps(bps: number, decimals = 0): string {
  // a full link's rate, computed in fractions, may come out a trace below
  if (Math.round(bps) >= 1e9) return `${fixed(bps / 1e9, 2)} Gb/s`;
  return bps >= 1e6 ? `${fixed(bps / 1e6, decimals)} Mb/s` : `${fixed(bps / 1e3, decimals)} kb/s`;
}

export function fmtPps(fps: number): string {
  if (fps >= 1e6) return `${fixed(fps / 1e6, 2)} Mpps`;
  return fps >= 1e3 ? `${fixed(fps / 1e3, 1)} kpps` : `${fixed(fps)} pps`;
}

export function fmtSeconds(seconds: number): string {
  if (seconds < 1e-3) return `${fixed(seconds * 1e6, 1)} µs`;
  if (seconds < 1) return `${fixed(seconds * 1e3, seconds < 0.01 ? 2 : 1)} ms`;
  if (seconds < 10) return `${plainNumber(Math.round(seconds * 1000) / 1000)} s`;
  const whole = Math.round(seconds);
  if (seconds < 60) return `${whole} s`;
  const rest = whole % 60;
  return `${Math.floor(whole / 60)} min${rest > 0 ? ` ${rest} s` : ""}`;
}
