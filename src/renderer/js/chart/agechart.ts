/** The age axis that the history charts share, and the store behind each of their lines. */

export {
  ageLabel,
  ageToU,
  BAND_HI,
  BAND_STEP,
  bandOfU,
  EDGE_LAG,
  edge,
  INTERVAL_LABEL,
  N_RES,
  sampleTime,
  stepU,
  uToAge,
} from "./agechart/axis.ts";
export { type AgePoint, bandSeries, nearest, TOL, valueAt } from "./agechart/line.ts";
export { type Fold, SampleRings } from "./agechart/rings.ts";
