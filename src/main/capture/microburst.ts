/** The microburst detector of the 10 Gb/s units, one for each port. */

import {
  type BurstEvent,
  type BurstRing,
  type DetectorStatus,
  type SecondSummary,
  type SenderEntry,
  type SenderRow,
  standardGap,
} from "../../core/shared/microburst.ts";
import { flag, ipText, macText } from "./convert.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";
import { insist } from "./refusals.ts";

export type MicroburstStatus = Pick<
  DetectorStatus,
  | "enabled"
  | "link1g"
  | "active"
  | "sequence"
  | "wireBytes"
  | "linkBytesPerClock"
  | "saturatedClocks"
  | "tierPeakBytes"
  | "windowPeakBytes"
>;

/** The senders of one finished second. */
export type MicroburstSources = Pick<
  SenderEntry,
  "valid" | "sequence" | "unattributed" | "live" | "entries"
>;

export interface MicroburstRate {
  /** The detector measures against 1 Gb/s whatever the port runs at. */
  forced: boolean;
  is1g: boolean;
}

export function microburstEnable(id: number, port: number, on: boolean): boolean {
  return insist(() => api()?.mbEnable(id, port >>> 0, flag(on))) === 0;
}

/** Changes what the detector measures against, and nothing on the wire. */
export function microburstSetRate(id: number, port: number, force1g: boolean): boolean {
  return api()?.mbSetRate?.(id, port >>> 0, flag(force1g)) === 0;
}

export function microburstGetRate(id: number, port: number): MicroburstRate | null {
  const forced: [number] = [0];
  const is1g: [number] = [0];
  const code = api()?.mbGetRate?.(id, port >>> 0, forced, is1g);
  return code === 0 ? { forced: forced[0] !== 0, is1g: is1g[0] !== 0 } : null;
}

export function microburstStatus(
  id: number,
  port: number,
  clearPeaks = true,
): MicroburstStatus | null {
  const status = blank<"KelvaneApiMicroburstStatus">();
  if (api()?.mbStatus(id, port >>> 0, status, flag(clearPeaks)) !== 0) {
    return null;
  }
  return {
    ...status,
    enabled: status.enabled !== 0,
    link1g: status.link1g !== 0,
    active: status.active !== 0,
  };
}

/** The last finished second. */
export function microburstSummary(id: number, port: number): SecondSummary | null {
  const second = blank<"KelvaneApiMicroburstSummary">();
  if (api()?.mbSummary(id, port >>> 0, second) !== 0) {
    return null;
  }
  return {
    sequence: second.sequence,
    bursts: second.bursts,
    saturatedClocks: second.saturatedClocks,
    bytes: second.bytes,
    packets: second.packets,
    peakBytes: second.peakBytes,
    longestClocks: second.longestClocks,
    wireBytes: second.wireBytes,
    hist: second.durationHistogram,
    saturatedPercent: second.saturatedPercent,
    linkLoadPercent: second.linkLoadPercent,
    winPeakBytes: second.windowPeakBytes,
    ...gaps(second),
    deepestBacklog: second.peakBytes,
  };
}

/** Minimum gap of a unit that measures none. */
const GAPS_UNMEASURED = 0xffff_ffff;

function gaps(
  second: RecordOf<"KelvaneApiMicroburstSummary">,
): Pick<SecondSummary, "ifgMin" | "ifgMax" | "ifgShort" | "ifgGaps"> {
  const { ifgMinBytes: min, ifgMaxBytes: max } = second;
  if (min === GAPS_UNMEASURED) {
    return {};
  }
  const measured = second.ifgGaps > 0;
  return {
    ifgMin: measured ? standardGap(min) : null,
    ifgMax: measured ? standardGap(max) : max,
    ifgShort: second.ifgUnderStandard,
    ifgGaps: second.ifgGaps,
  };
}

const MB_MAX_SOURCES = 64;

/** Who sent the bursts of the newest finished second, or of one so many seconds before it. */
export function microburstSources(id: number, port: number, back = 0): MicroburstSources | null {
  // The library writes as many rows as the table has when it is handed over.
  const rows = Array.from({ length: MB_MAX_SOURCES }, () =>
    blank<"KelvaneApiMicroburstSourceStat">(),
  );
  const count: [number] = [rows.length];
  const unattributed: [number] = [0];
  const sequence: [number] = [0];
  const code = api()?.mbSourcesAt(id, port >>> 0, back >>> 0, rows, count, unattributed, sequence);
  if (code !== 0) {
    return null;
  }
  const entries = rows.slice(0, count[0]).map(senderRow);
  return {
    valid: true,
    sequence: sequence[0],
    unattributed: unattributed[0],
    live: entries.length,
    entries,
  };
}

function senderRow(row: RecordOf<"KelvaneApiMicroburstSourceStat">): SenderRow {
  return {
    multi: row.multi !== 0,
    hasIp: row.hasIp !== 0,
    isIpv4: row.isIpv4 !== 0,
    mac: macText(row.mac),
    ip: sourceIp(row),
    bursts: row.bursts,
    satSum: row.saturatedSum,
    satMin: row.saturatedMin,
    satMax: row.saturatedMax,
    bytesSum: row.bytesSum,
    bytesMin: row.bytesMin,
    bytesMax: row.bytesMax,
    clocksSum: row.clocksSum,
    maxLoadBytes: row.maxLoadBytes,
    maxLoadClocks: row.maxLoadClocks,
  };
}

function sourceIp(source: { hasIp: number; isIpv4: number; ip: number[] }): string | null {
  return source.hasIp === 0 ? null : ipText(source.ip, source.isIpv4 !== 0);
}

/** One recorded burst; null when none has this number. */
export function microburstEvent(id: number, port: number, number: number): BurstEvent | null {
  const event = blank<"KelvaneApiMicroburstEvent">();
  if (api()?.mbEvent(id, port >>> 0, number >>> 0, event) !== 0 || event.number === 0) {
    return null;
  }
  return {
    number: event.number,
    port: event.port,
    ageMs: event.ageMs,
    complete: event.complete !== 0,
    truncated: event.truncated !== 0,
    link1g: event.link1g !== 0,
    count: event.sourceCount,
    total: event.totalSenders,
    saturatedClocks: event.saturatedClocks,
    missed: event.missed,
    merged: event.merged,
    clocks: event.durationClocks,
    bytes: event.bytes,
    packets: event.packets,
    peakBytes: event.peakBytes,
    senders: event.sources.slice(0, event.sourceCount).map((source) => ({
      mac: macText(source.mac),
      ip: sourceIp(source),
      hasIp: source.hasIp !== 0,
      bytes: source.bytes,
      packets: source.packets,
    })),
  };
}

export function microburstRing(id: number): BurstRing | null {
  const ring = blank<"KelvaneApiMicroburstRing">();
  return api()?.mbRing(id, ring) === 0 ? ring : null;
}
