/**
 * What the Link Scope holds in a unit while it sweeps. The device host gives back what a window that
 * was killed meanwhile has left held.
 */

/** One bit for each function of the FPGA. */
export const ENABLES = 0x0120;
/** The capture's branches are silent, and the sequencer may send through them. */
export const SILENCED = 0x08;

export const RECEIVERS = 0x0139;
/** Of both ports. */
export const EQUALISERS_HELD = 0x14;

/** Power for the second sampler of a port's receiver. It takes effect at the next change of speed. */
export const PMA_RSV2 = 0x082;
export const SAMPLER_POWER = 0x0020;

/** Of each port's transceiver: the gains that its equaliser is held at. */
export const GAINS = [0x02a, 0x02b] as const;
/** All of them are set in a unit that has just started. */
export const GAIN_BITS = 0x00f0;
