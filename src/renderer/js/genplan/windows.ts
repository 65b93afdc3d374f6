/** A load as a meter reads it that averages over windows of time. */

/** A stretch of time with the same load all through. */
export interface Stretch {
  readonly load: number;
  readonly seconds: number;
}

/** Less is what rounding leaves over. */
const NOTHING = 1e-15;

/** Stretches laid end to end, read in windows: at most `count` of them, and whole ones only. */
export function windowsOf(
  stretches: Iterable<Stretch>,
  seconds: number,
  count: number,
): readonly number[] {
  const windows: number[] = [];
  let sum = 0;
  let room = seconds;
  for (const stretch of stretches) {
    let left = stretch.seconds;
    while (left > NOTHING) {
      const piece = Math.min(left, room);
      sum += stretch.load * piece;
      left -= piece;
      room -= piece;
      if (room > NOTHING) continue;
      windows.push(sum / seconds);
      if (windows.length === count) return windows;
      sum = 0;
      room = seconds;
    }
  }
  return windows;
}

/** The means of so many neighbours each, in a series that begins anew at its end. */
export function runningMeans(series: readonly number[], length: number): readonly number[] {
  return series.map((_, first) => {
    let sum = 0;
    for (let i = 0; i < length; i++) sum += series[(first + i) % series.length] ?? 0;
    return sum / length;
  });
}

export const BANDS = [
  { from: 90, label: "90-100 %" },
  { from: 50, label: "50-90 %" },
  { from: 25, label: "25-50 %" },
  { from: 10, label: "10-25 %" },
  { from: 3, label: "3-10 %" },
  { from: 0, label: "under 3 %" },
] as const;

/** A share that rounding has put just below a band belongs to it. */
const ROUNDING = 1e-6;

/** How much of the time, in percent, falls into each band. */
export function timeInBands(windows: readonly number[]): readonly number[] {
  const counts = BANDS.map(() => 0);
  for (const share of windows) {
    const band = BANDS.findIndex(({ from }) => share >= from - ROUNDING);
    counts[band] = (counts[band] ?? 0) + 1;
  }
  return counts.map((count) => (100 * count) / windows.length);
}
