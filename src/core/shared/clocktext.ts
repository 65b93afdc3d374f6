/** Local times and dates in figures, which look the same whatever the system's own way is. */

export const twoDigits = (value: number): string => String(value).padStart(2, "0");

/** The time of day. */
export function clockText(at: Date, finest: "min" | "s" | "ms" = "s"): string {
  const minutes = `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
  if (finest === "min") return minutes;
  const seconds = `${minutes}:${twoDigits(at.getSeconds())}`;
  return finest === "s" ? seconds : `${seconds}.${String(at.getMilliseconds()).padStart(3, "0")}`;
}

/** Day and month. */
export const dayText = (at: Date): string =>
  `${twoDigits(at.getDate())}/${twoDigits(at.getMonth() + 1)}`;

export const dayAndClockText = (at: Date): string => `${dayText(at)} ${clockText(at)}`;
