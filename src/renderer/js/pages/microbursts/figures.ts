/** A sender's figures, and how they are written. */

import { clocksToUs } from "../../../../core/shared/detectorclock.ts";
import type { SenderRow } from "../../../../core/shared/microburst.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { ONE_GIG, type Rate } from "./burstspeed.ts";
import type { SenderEvent, SenderSum } from "./fold.ts";
import type { DetectorPort } from "./port.ts";

/** What a sender did in one second, or in many. */
type Figures = SenderEvent | SenderSum;

const rowOf = (of: Figures): SenderRow => ("entry" in of ? of.entry : of);

export interface Metrics {
  /** The longest unbroken stretch at 100 % of the link, in µs. */
  readonly flat: number;
  /** The longest burst, in µs. */
  readonly dur: number;
  /** A burst's bytes. */
  readonly bytes: number;
  /** The hardest-pushing burst, in percent. */
  readonly load: number;
}

/**
 * The longest burst of one second, in clocks. The unit tells their sum only: of several, one surely
 * lasted as long as the longest stretch, as the hardest-pushing burst, and as they did on average.
 */
export const longestBurst = ({ bursts, satMax, maxLoadClocks, clocksSum }: SenderRow): number =>
  Math.max(satMax, maxLoadClocks, bursts === 0 ? 0 : clocksSum / bursts);

export const burstTime = (of: Figures): number =>
  clocksToUs("entry" in of ? longestBurst(of.entry) : of.durMax);

const loadOf = (bytes: number, room: number) =>
  room === 0 ? 0 : Math.min(100, (100 * bytes) / room);

/** What a full link carries in the time of all bursts, in bytes, and the load of the hardest one. */
export const measuredAgainst = (row: SenderRow, { bpc }: Rate) => ({
  room: row.clocksSum * bpc,
  load: loadOf(row.maxLoadBytes, row.maxLoadClocks * bpc),
});

/** Against the port's own link, or against 1 Gb/s where the user has chosen that. */
function shownOf(of: Figures, { isForced }: DetectorPort) {
  if (isForced) return measuredAgainst(rowOf(of), ONE_GIG);
  return "entry" in of ? measuredAgainst(of.entry, of.link) : of;
}

export function metricVals(of: Figures, at: DetectorPort): Metrics {
  const { satMax, bursts, bytesSum } = rowOf(of);
  return {
    flat: clocksToUs(satMax),
    dur: burstTime(of),
    bytes: bursts === 0 ? 0 : bytesSum / bursts,
    load: shownOf(of, at).load,
  };
}

/** The bursts that nobody dominated, in a second that told nothing else of them. */
export const isBlind = ({ multi, satSum, bytesSum, clocksSum }: SenderRow): boolean =>
  multi && satSum === 0 && bytesSum === 0 && clocksSum === 0;

export const senderName = ({ multi, hasIp, ip, mac }: SenderRow): string =>
  multi ? t("Port Oversubscription") : (hasIp && ip) || mac;

export function durationText(us: number): string {
  if (us < 1) return `${fixed(us * 1000)} ns`;
  if (us < 1e3) return `${fixed(us, 1)} us`;
  return us < 1e6 ? `${fixed(us / 1e3, 2)} ms` : `${fixed(us / 1e6, 2)} s`;
}

/** In steps of 1000, as the link's rate beside it; file sizes go in steps of 1024. */
export function decimalBytesText(bytes: number): string {
  if (bytes >= 1e9) return `${fixed(bytes / 1e9, 1)} GB`;
  if (bytes >= 1e6) return `${fixed(bytes / 1e6, 1)} MB`;
  return bytes >= 1e3 ? `${fixed(bytes / 1e3, 1)} kB` : `${Math.round(bytes)} B`;
}

export const percentText = (load: number): string => `${fixed(load, 1)} %`;

/** From "Bursts" to "Load max". */
export function figureCells(of: Figures, at: DetectorPort): (string | number)[] {
  const row = rowOf(of);
  const { bursts, satSum, bytesSum } = row;
  if (isBlind(row)) return [bursts, ...Array<string>(6).fill("-")];
  const { flat, dur, bytes, load } = metricVals(of, at);
  return [
    bursts,
    durationText(dur),
    durationText(bursts === 0 ? 0 : clocksToUs(satSum) / bursts),
    durationText(flat),
    decimalBytesText(bytes),
    percentText(loadOf(bytesSum, shownOf(of, at).room)),
    percentText(load),
  ];
}
