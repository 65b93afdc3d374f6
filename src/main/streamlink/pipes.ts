/** The latest figures of each capture pipe, with a short history, and the picture made of them. */

import { AROUND_A_FRAME } from "../../core/shared/counters.ts";
import { CLOCKS_PER_SECOND } from "../../core/shared/detectorclock.ts";
import type {
  Figure,
  StatsLatch,
  StreamBurst,
  StreamPeaks,
  StreamSenderTable,
  StreamSummary,
} from "./blocks.ts";

const KEEP_SECONDS = 16;
const KEEP_TABLES = 8;
const KEEP_BURSTS = 64;

/** What is known of one pipe. The lists run from the oldest to the newest. */
export interface StreamPort {
  readonly pipe: 1 | 2;
  /**
   * The three counts run on after the lists below have reached their limits, so they are no list
   * lengths.
   */
  nStats: number;
  nSeconds: number;
  nBursts: number;
  /** Blocks and options refused. */
  bad: number;
  now: StatsLatch | null;
  prev: StatsLatch | null;
  summary: StreamSummary | null;
  summaries: StreamSummary[];
  peaks: StreamPeaks | null;
  sources: StreamSenderTable | null;
  tables: StreamSenderTable[];
  burst: StreamBurst | null;
  bursts: StreamBurst[];
}

export function emptyPort(pipe: 1 | 2): StreamPort {
  return {
    pipe,
    nStats: 0,
    nSeconds: 0,
    nBursts: 0,
    bad: 0,
    now: null,
    prev: null,
    summary: null,
    summaries: [],
    peaks: null,
    sources: null,
    tables: [],
    burst: null,
    bursts: [],
  };
}

/**
 * Latches must come in the order they were taken: the one held so far becomes the start of the
 * next rate. After the first block prev is still null, so there is no rate yet.
 */
export function keepStatistics(port: StreamPort, latch: StatsLatch): void {
  port.prev = port.now;
  port.now = latch;
  port.nStats++;
}

/**
 * Peaks carry no time or sequence, so only the latest are held and no count moves. An unreadable
 * figure raises bad and leaves the earlier figures in place.
 */
export function keepFigure(port: StreamPort, figure: Figure): void {
  switch (figure.kind) {
    case "summary":
      port.summary = figure.summary;
      keepLast(port.summaries, figure.summary, KEEP_SECONDS);
      port.nSeconds++;
      break;
    case "peaks":
      port.peaks = figure.peaks;
      break;
    case "senders":
      port.sources = figure.table;
      keepLast(port.tables, figure.table, KEEP_TABLES);
      break;
    case "burst":
      port.burst = figure.burst;
      keepLast(port.bursts, figure.burst, KEEP_BURSTS);
      port.nBursts++;
      break;
    case "unreadable":
      port.bad++;
  }
}

/**
 * Changes the list in place and drops at most one item for each one added, which is enough as long
 * as every addition comes through here.
 */
function keepLast<Item>(items: Item[], item: Item, most: number): void {
  items.push(item);
  if (items.length > most) items.shift();
}

/** A second with what it took of the link. */
export interface LoadedSummary extends StreamSummary {
  saturatedPercent: number;
  linkLoadPercent: number;
}

export interface PipePicture {
  pipe: 1 | 2;
  blocks: { stats: number; seconds: number; bursts: number; bad: number };
  stats?: StatsLatch;
  /** Between the last two statistics blocks. */
  rate?: { seconds: number; bytesPerSec: number; framesPerSec: number; loadPercent: number };
  summary?: LoadedSummary;
  summaries: LoadedSummary[];
  peaks?: StreamPeaks;
  sources?: StreamSenderTable;
  tables: StreamSenderTable[];
  burst?: StreamBurst;
  bursts: StreamBurst[];
}

/** Pipe 1, then pipe 2. */
export interface StreamPicture {
  ports: [PipePicture, PipePicture];
}

export function pictureOf(port: StreamPort): PipePicture {
  // The speed is known only from the latest burst: until one has arrived the link counts as 10
  // Gb/s. A second with 125,000,000 wire bytes is a load of 10 % there and 100 % at 1 Gb/s.
  const linkRate = port.burst?.link1g ? 1e9 : 1e10;
  const summaries = port.summaries.map((second) => ({
    ...second,
    saturatedPercent: (100 * second.saturatedClocks) / CLOCKS_PER_SECOND,
    linkLoadPercent: (100 * second.wireBytes * 8) / linkRate,
  }));
  // The lists are copied because the port's own go on changing with later blocks. The items in
  // them are shared, so a reader of the picture must not alter them.
  const picture: PipePicture = {
    pipe: port.pipe,
    blocks: { stats: port.nStats, seconds: port.nSeconds, bursts: port.nBursts, bad: port.bad },
    summaries,
    tables: [...port.tables],
    bursts: [...port.bursts],
  };
  const summary = summaries.at(-1);
  if (summary) picture.summary = summary;
  if (port.peaks) picture.peaks = port.peaks;
  if (port.sources) picture.sources = port.sources;
  if (port.burst) picture.burst = port.burst;
  if (port.now) picture.stats = port.now;
  // The time must have moved forward: equal stamps would divide by zero, and a clock set back
  // would give negative rates. The picture then simply has no rate.
  if (port.now && port.prev && port.now.ts > port.prev.ts) {
    picture.rate = rateBetween(port.prev, port.now, linkRate);
  }
  return picture;
}

/**
 * Expects to.ts to be later than from.ts. The unsigned shift carries a frame counter over its
 * wrap: from 4294967290 to 5 gives 11 frames. The byte counter is read as 64 bits and is
 * subtracted plainly.
 */
function rateBetween(from: StatsLatch, to: StatsLatch, linkRate: number) {
  const seconds = (to.ts - from.ts) / 1e9;
  const bytes = to.bytes - from.bytes;
  // The frame counters wrap at 32 bits.
  const frames = ((to.valid - from.valid) >>> 0) + ((to.invalid - from.invalid) >>> 0);
  return {
    seconds,
    bytesPerSec: bytes / seconds,
    framesPerSec: frames / seconds,
    loadPercent: (100 * (bytes + AROUND_A_FRAME * frames) * 8) / seconds / linkRate,
  };
}
