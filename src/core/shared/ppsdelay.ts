/** The delay of the external PPS, as a unit's capture engine applies it. */

/** A delay is a whole number of steps. */
export interface Scale {
  /** ns. */
  readonly step: number;
  /** Steps. */
  readonly largest: number;
}

const FINE_NS = 1e9 / 2 ** 32;
const LONGEST_NS = 1000;

export function ppsScale(sfp: boolean, build: number): Scale {
  if (build >= (sfp ? 492 : 328)) {
    return { step: FINE_NS, largest: Math.round(LONGEST_NS / FINE_NS) };
  }
  return sfp || build === 327 ? { step: FINE_NS, largest: 255 } : { step: 64, largest: 1 };
}

/** An engine that applies no more than a byte's worth of steps reads the field's low byte alone. */
export const appliedSteps = (field: number, { largest }: Scale): number =>
  largest > 255 ? field : field & 0xff;
