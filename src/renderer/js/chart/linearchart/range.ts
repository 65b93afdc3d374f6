/** The heights a linear chart shows, chosen from the samples in view. */

export type Range = readonly [lo: number, hi: number];

const EPSILON = 1e-9;

/** From the samples alone: zero is always inside, with some headroom and a least height. */
export function dataRange(values: Range | null): Range {
  let lo = Math.min(values?.[0] ?? 0, 0);
  let hi = Math.max(values?.[1] ?? 0, 0);
  const pad = 0.05 * (hi - lo);
  if (lo < 0) lo -= pad;
  if (hi > 0) hi += pad;
  const centre = (hi + lo) / 2;
  return hi - lo < 4 ? [centre - 2, centre + 2] : [lo, hi];
}

/** The next step from 1, 2, 5 and 10 times a power of ten; from 10 on also 2.5, which is whole there. */
function stepFrom(wanted: number): number {
  const mag = 10 ** Math.floor(Math.log10(wanted) + EPSILON);
  const factors = mag >= 10 ? [1, 2, 2.5, 5] : [1, 2, 5];
  return (factors.find((factor) => factor * mag >= wanted - EPSILON) ?? 10) * mag;
}

/**
 * A piece of the quantity's own scale around the values, its ends on whole steps, with no more
 * steps than the plot can label. `step` is 0 when there is nothing to fit.
 */
export function fitted(
  [floor, ceiling]: Range,
  values: Range | null,
  plotHeight: number,
): { readonly range: Range; readonly step: number } {
  if (!values) return { range: [floor, ceiling], step: 0 };
  const room = Math.max(0.08 * (values[1] - values[0]), (ceiling - floor) / 40);
  let lo = Math.max(floor, values[0] - room);
  let hi = Math.min(ceiling, values[1] + room);
  if (lo - floor < 0.25 * (hi - lo)) lo = floor;
  if (ceiling - hi < 0.25 * (hi - lo)) hi = ceiling;

  const most = Math.max(2, Math.min(6, Math.floor(plotHeight / 22)));
  let step = stepFrom((hi - lo) / most);
  for (let tries = 0; ; tries++) {
    const from = Math.max(floor, Math.floor(lo / step + EPSILON) * step);
    const to = Math.min(ceiling, Math.ceil(hi / step - EPSILON) * step);
    if ((to - from) / step <= most + EPSILON || tries === 11) return { range: [from, to], step };
    step = stepFrom(step * 1.0001);
  }
}

/** A round step that cuts the span into about as many pieces as wanted. */
export const niceStep = (span: number, want: number): number => stepFrom(span / want);
