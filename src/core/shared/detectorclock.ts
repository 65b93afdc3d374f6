/** The clock of the microburst detector, in which it counts durations and the windows of its peaks. */

export const CLOCK_NS = 6.4;
export const CLOCKS_PER_SECOND = 156_250_000;
/** At 10 Gb/s; at 1 Gb/s they last eight times longer. */
export const WINDOW_CLOCKS = [2048, 16384, 131072] as const;

export const clocksToUs = (clocks: number): number => (clocks * CLOCK_NS) / 1000;
