export interface Sample {
  /** Seconds. */
  readonly t: number;
  readonly v: number;
}

/** When two samples are further apart than this, in seconds, nobody measured what was between them. */
const GAP_S = 10;

/** Cuts the samples into runs without such a gap. Each run is a curve of its own. */
export function runsOf(data: readonly Sample[]): readonly (readonly Sample[])[] {
  const runs: Sample[][] = [];
  let last: Sample | undefined;
  for (const sample of data) {
    if (last && sample.t - last.t <= GAP_S) runs.at(-1)?.push(sample);
    else runs.push([sample]);
    last = sample;
  }
  return runs;
}

const PIECES = 8;

/**
 * A monotone cubic through every sample: it never swings beyond two neighbours, so the curve shows
 * no value that was not there.
 */
export function smooth(data: readonly Sample[]): readonly Sample[] {
  if (data.length < 3) return data;
  const at = (i: number) => data[i] as Sample;
  const width = (i: number) => at(i + 1).t - at(i).t;
  const slopes = data.slice(1).map(({ v }, i) => (width(i) > 0 ? (v - at(i).v) / width(i) : 0));
  const tangents = data.map((_, i) => {
    const before = slopes[i - 1] ?? slopes[i] ?? 0;
    const after = slopes[i] ?? before;
    return before * after <= 0 ? 0 : (before + after) / 2;
  });
  for (const [i, slope] of slopes.entries()) {
    const a = (tangents[i] ?? 0) / slope;
    const b = (tangents[i + 1] ?? 0) / slope;
    const steepness = Math.hypot(a, b);
    if (slope === 0) {
      tangents[i] = 0;
      tangents[i + 1] = 0;
    } else if (steepness > 3) {
      tangents[i] = (3 / steepness) * a * slope;
      tangents[i + 1] = (3 / steepness) * b * slope;
    }
  }

  const curve: Sample[] = [];
  for (let i = 0; i < slopes.length; i++) {
    const h = width(i);
    for (let k = 0; k < PIECES; k++) {
      const s = k / PIECES;
      const [s2, s3] = [s * s, s * s * s];
      const v =
        (2 * s3 - 3 * s2 + 1) * at(i).v +
        (s3 - 2 * s2 + s) * h * (tangents[i] ?? 0) +
        (3 * s2 - 2 * s3) * at(i + 1).v +
        (s3 - s2) * h * (tangents[i + 1] ?? 0);
      curve.push({ t: at(i).t + s * h, v });
    }
  }
  curve.push(at(data.length - 1));
  return curve;
}
