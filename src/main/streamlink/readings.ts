/**
 * A reading's detector records, made of what the stream brought since the last one. The stream
 * names pipes, the reading ports.
 */

import {
  type BurstEvent,
  type SecondSummary,
  type SenderEntry,
  type SenderRow,
  standardGap,
} from "../../core/shared/microburst.ts";
import type { PerPort, PortIndex } from "../../core/shared/ports.ts";
import type { Reading } from "../../core/shared/reading.ts";
import * as device from "../device/index.ts";
import type { UnitEntry } from "../devicehost/entry.ts";
import type { StreamBurst, StreamSenderTable, StreamSource } from "./blocks.ts";
import { detectorRate } from "./detectorrate.ts";
import { type StreamMark, takeNew } from "./freshness.ts";
import type { LoadedSummary, PipePicture } from "./pipes.ts";
import { isDetecting } from "./silence.ts";

/** On the 10 Gb/s family pipe 1 is port B. */
const PORT_OF_PIPE = { 1: 1, 2: 0 } as const;

/** What the readings have told of a unit's stream. */
export interface StreamTold {
  /** Per port the last summary, sender table and burst. */
  readonly sumSeq: PerPort<StreamMark | null>;
  readonly srcSeq: PerPort<StreamMark | null>;
  readonly burstSeq: PerPort<StreamMark | null>;
  /** Running byte counters of 32 bits, and the time they stand for. */
  readonly wireAcc: PerPort<number>;
  /**
   * Unset until the first reading that tells of the stream, which then lends its own time as the
   * start.
   */
  wireStamp?: number;
  /** The number of the last burst. */
  readonly eventNo: PerPort<number>;
  /** At the last reading. One more tells that the last port was switched off. */
  isWatched: boolean;
}

/**
 * A function and not a constant: the arrays are written in place, so units sharing them would mix
 * up their marks and counters.
 */
const nothingTold = (): StreamTold => ({
  sumSeq: [null, null],
  srcSeq: [null, null],
  burstSeq: [null, null],
  wireAcc: [0, 0],
  eventNo: [0, 0],
  isWatched: false,
});

const SECOND_MS = 1000;
const MOST_SENDERS = 6;

/**
 * Adds to `reading` in place what the stream brought since the last call, and moves the marks in
 * `entry.streamTold` on. What one call has told is not told by the next, so each reading should
 * pass through here once.
 */
export function linkReading(entry: UnitEntry, reading: Reading, chosen: PerPort<boolean>): void {
  const picture = entry.stream?.link;
  if (!picture) return;
  entry.streamTold ??= nothingTold();
  const told = entry.streamTold;
  const isWatched = chosen.includes(true);
  // When the last port is switched off, `told.isWatched` is still true, so one more pass reports
  // both ports as not enabled. From the next reading on nothing is added and the marks stand
  // still.
  if (!isWatched && !told.isWatched) return;
  told.isWatched = isWatched;
  reading.senders ??= [];
  reading.events ??= [];
  const summaries: PerPort<SecondSummary[]> = [[], []];
  const status: NonNullable<Reading["microburst"]> = [null, null];

  for (const pipe of picture.ports) {
    const port = PORT_OF_PIPE[pipe.pipe];
    // Has to come first: `isDetecting` needs to know whether a new second arrived, and `statusOf`
    // takes the byte counter that this call moves on.
    summaries[port] = newSeconds(told, port, pipe.summaries);
    reading.senders.push(...newSenders(told, port, pipe.tables, reading.at));
    reading.events.push(...newEvents(told, port, pipe.bursts));
    // The order matters, since `isDetecting` may ask the unit itself; a port that nobody chose is
    // never asked about.
    const enabled = chosen[port] && isDetecting(entry, port, summaries[port].length > 0);
    status[port] = statusOf(entry, port, pipe, enabled, told.wireAcc[port]);
  }

  // The clock moves with the running byte counters, a second for a second, however late the pass is.
  const seconds = Math.max(summaries[0].length, summaries[1].length);
  // The larger count is taken because both ports live through the same seconds. From a stamp of
  // 10,000 two new seconds lead to 12,000, even if the reading was made at 12,700.
  told.wireStamp = (told.wireStamp ?? reading.at) + seconds * SECOND_MS;
  reading.microburstAt = told.wireStamp;
  reading.microburst = status;
  // Without a new second both fields stay as they were, so a reader can tell "nothing new" from an
  // empty second.
  if (seconds > 0) {
    reading.summaries = summaries;
    reading.summary = [summaries[0].at(-1) ?? null, summaries[1].at(-1) ?? null];
  }
}

function newSeconds(
  { sumSeq, wireAcc }: StreamTold,
  port: PortIndex,
  summaries: readonly LoadedSummary[],
): SecondSummary[] {
  const fresh = takeNew(summaries, sumSeq, port);
  for (const { wireBytes } of fresh) {
    // Wraps as a 32-bit counter does: 4,000,000,000 + 625,000,000 becomes 330,032,704. The array
    // belongs to `told`, so the sum lasts until the next reading.
    wireAcc[port] = (wireAcc[port] + wireBytes) >>> 0;
  }
  return fresh.map(pageSummary);
}

/**
 * Puts a summary into the shape of the reading. The peak also serves as the deepest backlog. If no
 * gap was measured, the smallest is null and the largest is passed on unconverted.
 */
export function pageSummary(summary: LoadedSummary): SecondSummary {
  const measured = summary.ifgGaps > 0;
  return {
    sequence: summary.sequence,
    bursts: summary.bursts,
    saturatedClocks: summary.saturatedClocks,
    bytes: summary.bytes,
    packets: summary.packets,
    peakBytes: summary.peakBytes,
    deepestBacklog: summary.peakBytes,
    longestClocks: summary.longestClocks,
    wireBytes: summary.wireBytes,
    hist: summary.durationHistogram,
    saturatedPercent: summary.saturatedPercent,
    linkLoadPercent: summary.linkLoadPercent,
    winPeakBytes: summary.windowPeakBytes,
    ifgMin: measured ? standardGap(summary.ifgMinBytes) : null,
    ifgMax: measured ? standardGap(summary.ifgMaxBytes) : summary.ifgMaxBytes,
    ifgShort: summary.ifgUnderStandard,
    ifgGaps: summary.ifgGaps,
    ts: summary.ts,
    fromStream: true,
  };
}

function newSenders(
  { srcSeq }: StreamTold,
  port: PortIndex,
  tables: readonly StreamSenderTable[],
  readAt: number,
): SenderEntry[] {
  // The tables carry no reading time of their own, so they are spaced a second apart backwards
  // from this one: three tables read at 10,000 get 8,000, 9,000 and 10,000.
  return takeNew(tables, srcSeq, port).map((table, index, fresh) => ({
    port,
    at: readAt - (fresh.length - 1 - index) * SECOND_MS,
    valid: true,
    depth: 1,
    sequence: table.sequence,
    unattributed: table.unattributed,
    live: table.live,
    entries: table.entries.map(senderRow),
    ts: table.ts,
  }));
}

/**
 * An address with a dot counts as IPv4. A blank one becomes null with `hasIp` false.
 */
function senderRow(source: StreamSource): SenderRow {
  return {
    multi: source.multi,
    hasIp: source.ip !== "",
    isIpv4: source.ip.includes("."),
    mac: source.mac,
    ip: source.ip || null,
    bursts: source.bursts,
    satSum: source.saturated.sum,
    satMin: source.saturated.min,
    satMax: source.saturated.max,
    bytesSum: source.bytes,
    bytesMin: source.bytesMin,
    bytesMax: source.bytesMax,
    clocksSum: source.clocks,
    maxLoadBytes: source.maxLoadBytes,
    maxLoadClocks: source.maxLoadClocks,
  };
}

function newEvents(
  { burstSeq, eventNo }: StreamTold,
  port: PortIndex,
  bursts: readonly StreamBurst[],
): BurstEvent[] {
  // Read before the counter moves on: after burst 5, two fresh ones become 6 and 7, and the
  // counter stands at 7.
  const last = eventNo[port];
  const fresh = takeNew(bursts, burstSeq, port);
  eventNo[port] += fresh.length;
  // `truncated` compares what the unit told with what it counted: two sources told of nine make it
  // true, and `count` and `total` still say nine.
  return fresh.map((burst, index) => ({
    number: last + index + 1,
    port,
    ageMs: 0,
    complete: true,
    truncated: burst.sources.length < burst.sourceCount,
    link1g: burst.link1g,
    count: burst.sourceCount,
    total: burst.sourceCount,
    saturatedClocks: burst.saturatedClocks,
    missed: burst.missed,
    merged: 1,
    clocks: burst.durationClocks,
    bytes: burst.bytes,
    packets: burst.packets,
    peakBytes: burst.peakBytes,
    senders: burst.sources.slice(0, MOST_SENDERS).map(({ mac, ip, bytes, packets }) => ({
      mac,
      ip: ip || null,
      hasIp: ip !== "",
      bytes,
      packets,
    })),
  }));
}

function statusOf(
  entry: UnitEntry,
  port: PortIndex,
  pipe: PipePicture,
  enabled: boolean,
  wireBytes: number,
) {
  // Asked only while the detector is on; otherwise `forced` stays undefined.
  const rate = enabled ? detectorRate(entry, port) : null;
  // The first source that knows the speed decides. `??` passes over null and undefined only, so a
  // false from the rate is final and an older burst can't overrule it.
  const link1g = rate?.is1g ?? entry.lastFound?.speed[port] ?? pipe.burst?.link1g ?? false;
  const status = {
    enabled,
    link1g,
    active: false,
    sequence: pipe.burst?.sequence ?? 0,
    wireBytes,
    linkBytesPerClock: link1g ? 0.8 : 8,
    saturatedClocks: pipe.summary?.saturatedClocks ?? 0,
    tierPeakBytes: pipe.peaks?.tierPeakBytes ?? [0, 0, 0, 0],
    windowPeakBytes: pipe.peaks?.windowPeakBytes ?? [0, 0, 0],
  };
  const load = device.withLoad(status, link1g ? 8 : 1);
  return { ...load, fromStream: true as const, forced: rate?.forced };
}
