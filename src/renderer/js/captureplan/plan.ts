/** What the file settings of a capture mean, in figures and words. */

import { t } from "../i18n.ts";

/**
 * The settings as they are chosen, also where they contradict each other. hasSize, hasTime and
 * filesOf decide which of them count, so ask those and not the single fields.
 */
export interface PlanConfig {
  /** The capture is cut into files; without it none of the limits counts. */
  readonly split: boolean;
  readonly bySize: boolean;
  readonly sizeBytes: number;
  readonly byTime: boolean;
  readonly seconds: number;
  /** File borders fall on multiples of `seconds` from local midnight. */
  readonly alignToClock: boolean;
  readonly stopAfter: boolean;
  readonly count: number;
  readonly ring: boolean;
  readonly ringCount: number;
  readonly pattern: string;
  readonly localTime: boolean;
}

/**
 * The largest comes first, because sizeLabel takes the first unit that the size reaches.
 */
const SIZES = [
  [2 ** 30, "GB"],
  [2 ** 20, "MB"],
  [2 ** 10, "KB"],
] as const;

/** To three significant digits. */
export function sizeLabel(bytes: number): string {
  const [worth, unit] = SIZES.find(([least]) => bytes >= least) ?? [1, "B"];
  // toPrecision writes 1023 as 1.02e+3; Number turns that into a plain 1020 and also drops zeros
  // at the end, so 1.50 becomes 1.5.
  return `${Number((bytes / worth).toPrecision(3))} ${t(unit)}`;
}

export function timeLabel(seconds: number): string {
  // Days have no upper end, the other parts are what the next larger one leaves over: 5400 seconds
  // are 1 h and 30 min. Parts of zero are left out.
  const parts = [
    [Math.floor(seconds / 86_400), "d"],
    [Math.floor(seconds / 3600) % 24, "h"],
    [Math.floor(seconds / 60) % 60, "min"],
    [seconds % 60, "s"],
  ] as const;
  const said = parts.filter(([count]) => count > 0).map(([count, unit]) => `${count} ${unit}`);
  return said.join(" ") || "0 s";
}

/**
 * A limit that is switched on but zero counts as none.
 */
const hasSize = (plan: PlanConfig) => plan.split && plan.bySize && plan.sizeBytes > 0;
const hasTime = (plan: PlanConfig) => plan.split && plan.byTime && plan.seconds > 0;
export const hasBoth = (plan: PlanConfig) => hasSize(plan) && hasTime(plan);
export const onTheClock = (plan: PlanConfig) => plan.alignToClock && hasTime(plan);

/** What closes a file; empty when nothing does. */
export const limitLabel = (plan: PlanConfig): string =>
  [hasSize(plan) && sizeLabel(plan.sizeBytes), hasTime(plan) && timeLabel(plan.seconds)]
    .filter(Boolean)
    .join(" / ");

export interface FileCount {
  /** 0 for as many as come. */
  readonly total: number;
  readonly ring: boolean;
}

/**
 * The order decides: without a limit no file is ever closed, so there is one, whatever ring and
 * count say. A ring goes before the count after which the capture would stop.
 */
export function filesOf(plan: PlanConfig): FileCount {
  if (limitLabel(plan) === "") return { total: 1, ring: false };
  if (plan.ring && plan.ringCount > 0) return { total: plan.ringCount, ring: true };
  return { total: plan.stopAfter ? plan.count : 0, ring: false };
}

/** The plan as a sentence, with its figures in bold. */
export function summaryHtml(plan: PlanConfig): string {
  const limit = limitLabel(plan);
  if (limit === "") return t("One file, no size or duration limit, until the capture is stopped.");
  const { total: n, ring } = filesOf(plan);
  const each = opening(plan, limit);
  // Also reached by a plan that is to stop after 0 files.
  if (n === 0) {
    return t("{each}, unlimited number of files, until the capture is stopped.", { each });
  }
  const totals = totalsOf(plan, n);
  return ring
    ? t("{each}, ring buffer of <b>{n}</b> files{totals}: the oldest file is overwritten.", {
        each,
        n,
        totals,
      })
    : t("{each}, the capture stops after <b>{n}</b> files{totals}.", { each, n, totals });
}

function opening(plan: PlanConfig, limit: string): string {
  // With both limits the sentence says nothing of the clock.
  if (hasBoth(plan)) {
    return t("A new file every <b>{size}</b> or <b>{time}</b>, whichever comes first", {
      size: sizeLabel(plan.sizeBytes),
      time: timeLabel(plan.seconds),
    });
  }
  const lim = `<b>${limit}</b>`;
  return onTheClock(plan)
    ? t("A new file at every {lim} clock boundary", { lim })
    : t("A new file every {lim}", { lim });
}

/**
 * Called only with a limit and at least one file, so a plan without a size has a time. With both
 * limits the totals are upper bounds, as each file ends at the first one it reaches: 10 files of 1
 * MB or 1 h make at most 10 MB and 10 h.
 */
function totalsOf(plan: PlanConfig, files: number): string {
  const size = sizeLabel(files * plan.sizeBytes);
  const time = timeLabel(files * plan.seconds);
  if (hasBoth(plan)) return t(" (at most <b>{time}</b> and <b>{size}</b>)", { time, size });
  return hasSize(plan) ? t(" (<b>{size}</b> on disk)", { size }) : t(" (<b>{time}</b>)", { time });
}
