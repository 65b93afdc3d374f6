/** A time that goes back by no more than this, in seconds, was only told late. */
const LATE_S = 10;

/**
 * Whether the computer's clock was set back between two times told one after the other, in seconds
 * since the epoch. A history that went on would wait, empty, until the clock is there again.
 */
export const isSetBack = (before: number, now: number): boolean => now < before - LATE_S;
