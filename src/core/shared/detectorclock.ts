/** The clock of the microburst detector, in which it counts durations and the windows of its peaks. */

export const CLOCK_NS = 6.4;
export const CLOCKS_PER_SECOND = 156_250_000;
/** At 10 Gb/s; at 1 Gb/s they last eight times longer. */
export const WINDOW_CLOCKS = [2048, 16384, 131072] as const;

export const clocksToUs = (clocks: number): number => (clocks * CLOCK_NS) / 1000;

const BINS = "<13 <26 <52 <105 <210 <420 <839 <1.7m <3.4m <6.7m <13.4m >=13.4m".split(" ");
const BINS_1G = "<105 <210 <420 <839 <1.7m <3.4m <6.7m <13.4m <26.8m <53.7m <107m >=107m".split(
  " ",
);

/**
 * How long the bursts of each duration bin last, in µs; with a trailing "m", in ms. The scale says
 * how many times longer windows and bins last than at 10 Gb/s.
 */
export const binLabels = (scale: 1 | 8): readonly string[] => (scale === 8 ? BINS_1G : BINS);
