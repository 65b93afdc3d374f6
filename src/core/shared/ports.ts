/** The two ports of a unit. */

/** Port A is 0, port B is 1. */
export type PortIndex = 0 | 1;

export const BOTH = [0, 1] as const;

/** Port A, then port B. */
export type PerPort<T> = [T, T];

/** By the speed code of a copper port; the codes after these mean no speed. */
export const RJ45_SPEED = ["10 Mb/s", "100 Mb/s", "1 Gb/s", "10 Gb/s"] as const;
export const RJ45_BPS = [1.25e6, 12.5e6, 125e6, 1.25e9] as const;
