/** Times and frequencies as the stability bench writes them. */

import type { StatFigures } from "../../../core/shared/stability.ts";
import { t } from "../i18n.ts";
import { DECIMAL, fixed } from "../locale.ts";

export const NONE = "—";

/** How a card writes a value. */
export type Format = (value: number | null | undefined) => string;

const isMissing = (value: number | null | undefined): value is null | undefined =>
  !Number.isFinite(value);

export const fmtNs: Format = (ns) => {
  if (isMissing(ns)) return NONE;
  const size = Math.abs(ns);
  if (size >= 1e6) return `${fixed(ns / 1e6, 3)} ms`;
  if (size >= 1e3) return `${fixed(ns / 1e3, 2)} µs`;
  return `${fixed(ns, size >= 100 ? 0 : 1)} ns`;
};

export const fmtPpm: Format = (ppm) => {
  if (isMissing(ppm)) return NONE;
  const size = Math.abs(ppm);
  return `${fixed(ppm, size < 0.1 ? 4 : size < 10 ? 3 : 1)} ppm`;
};

/** Deviations from a period, ns, as shares of it. */
export const ppmOf =
  (period: number): Format =>
  (ns) =>
    fmtPpm(isMissing(ns) ? ns : (ns / period) * 1e6);

const NARROW_SPACE = "\u202f";

export function fmtPeriod(ns: number): string {
  const [whole = "", tenth = ""] = ns.toFixed(1).split(".");
  return `${whole.replace(/\B(?=(\d{3})+$)/g, NARROW_SPACE)}${DECIMAL}${tenth} ns`;
}

/** The rolling window by the time it spans. */
export function windowLabel(window: StatFigures | null, perSecond: number): string {
  if (!window) return t("last samples");
  const seconds = window.n / perSecond;
  if (seconds >= 3600) return lastSpan(`${fixed(seconds / 3600, 1)} h`);
  return lastSpan(seconds < 10 ? `${fixed(seconds, 1)} s` : wholeSpan(seconds));
}

export const lastSpan = (span: string): string => t("last {span}", { span });

export const wholeSpan = (seconds: number): string =>
  seconds < 120 ? `${fixed(seconds)} s` : `${fixed(seconds / 60)} min`;

/** How long ago, on the axis of the arrivals; ages are negative. */
export function ageText(age: number): string {
  const seconds = Math.round(-age);
  if (seconds <= 0) return t("now");
  if (seconds < 120) return `-${seconds} s`;
  const rest = seconds % 60;
  return `-${Math.floor(seconds / 60)} min${rest > 0 ? ` ${rest} s` : ""}`;
}
