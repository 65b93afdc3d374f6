/**
 * The blocks that travel beside a unit's frames: once a second a pcapng statistics block for each
 * capture pipe, and the microburst detectors' figures as custom options of otherwise empty packet
 * blocks. Every block is read in place, and a malformed one is told, never thrown.
 */

import { PACKET_HEAD } from "../../core/shared/pcapng.ts";
import {
  bit,
  type Decoded,
  decode,
  reversedIp,
  reversedMac,
  u8,
  u16,
  u16s,
  u32,
  u32s,
  u64,
} from "./layout.ts";

/** Of the pipe a figure names: 0 for pipe 1, 1 for pipe 2. */
export type PipeIndex = 0 | 1;

/** Whether the block ends in the length it began with. */
function closed(block: DataView): boolean {
  return block.getUint32(block.byteLength - 4, true) === block.byteLength;
}

/** pcapng puts the high word of the time first; ns. */
function timeOf(block: DataView): number {
  return block.getUint32(12, true) * 2 ** 32 + block.getUint32(16, true);
}

interface Option {
  code: number;
  /** Where the value begins in the block. */
  at: number;
  length: number;
}

/** The options in front of the list's end; `whole` tells whether it ends as a list must. */
function optionsOf(block: DataView, start: number): { options: Option[]; whole: boolean } {
  const options: Option[] = [];
  const end = block.byteLength - 4;
  let next = start;
  while (next + 4 <= end) {
    const code = block.getUint16(next, true);
    const length = block.getUint16(next + 2, true);
    if (code === 0 && length === 0) return { options, whole: true };
    const at = next + 4;
    if (at + length > end) break;
    options.push({ code, at, length });
    next = at + Math.ceil(length / 4) * 4;
  }
  return { options, whole: false };
}

const OPT_CUSTOM = 2989;

/** What every figure begins with, behind an enterprise number; its payload follows. */
const CUSTOM_HEADER = { subtype: u8(4), port: u8(5) };
const CUSTOM_HEADER_BYTES = 8;

const STATISTICS_OPTIONS = 20;
const OPT_RECEIVED = 4;
const OPT_DROPPED = 5;
const STATISTICS_SUBTYPE = 5;
const STATISTICS_BYTES = 40;

const PIPE_COUNTERS = {
  valid: u32(0),
  invalid: u32(4),
  bytes: u64(8),
  under: u32(16),
  over: u32(20),
  ringDrop: u32(24),
  filtered: u32(28),
};

/** The last two words of the payload, whichever of its two lengths it has. */
const DETECTOR_COUNTERS = { mbBlocks: u32(-8), mbDropped: u32(-4) };

/** A pipe's counters, all latched on one clock together with the time. */
export interface StatsLatch
  extends Decoded<typeof PIPE_COUNTERS>,
    Decoded<typeof DETECTOR_COUNTERS> {
  ts: number;
  iface: number;
  ifrecv: number;
  ifdrop: number;
}

/** Null for a block that is malformed anywhere: half its counters would be worse than none. */
export function statisticsOf(block: DataView): { port: PipeIndex; latch: StatsLatch } | null {
  if (block.byteLength < STATISTICS_OPTIONS + 4 || !closed(block)) return null;
  const { options, whole } = optionsOf(block, STATISTICS_OPTIONS);
  const figure = options.find(
    ({ code, at, length }) =>
      code === OPT_CUSTOM &&
      length >= CUSTOM_HEADER_BYTES + STATISTICS_BYTES &&
      decode(CUSTOM_HEADER, block, at).subtype === STATISTICS_SUBTYPE,
  );
  if (!whole || !figure) return null;
  const { port } = decode(CUSTOM_HEADER, block, figure.at);
  if (port !== 0 && port !== 1) return null;

  const counter = (code: number) => {
    const option = options.find((each) => each.code === code && each.length >= 8);
    return option ? u64(0)(block, option.at) : 0;
  };
  const latch = {
    ts: timeOf(block),
    iface: block.getUint32(8, true),
    ifrecv: counter(OPT_RECEIVED),
    ifdrop: counter(OPT_DROPPED),
    ...decode(PIPE_COUNTERS, block, figure.at + CUSTOM_HEADER_BYTES),
    ...decode(DETECTOR_COUNTERS, block, figure.at + figure.length),
  };
  return { port, latch };
}

const SUMMARY = {
  sequence: u16(0),
  bursts: u16(2),
  saturatedClocks: u32(4),
  bytes: u32(8),
  packets: u32(12),
  peakBytes: u32(16),
  longestClocks: u32(20),
  wireBytes: u32(24),
  durationHistogram: u16s(28, 12),
  windowPeakBytes: u32s(52, 3),
  /** Gaps in idle bytes: one less than the standard counts. */
  ifgMinBytes: u16(64),
  ifgMaxBytes: u16(66),
  ifgUnderStandard: u32(68),
  ifgGaps: u32(72),
};
const SUMMARY_BYTES = 86;

const PEAKS = { tierPeakBytes: u32s(0, 4), windowPeakBytes: u32s(16, 3) };
const PEAKS_BYTES = 28;

const SENDER_TABLE = { sequence: u16(0), unattributed: u16(2), live: u8(4) };
const SENDER_TABLE_BYTES = 8;

/** Packed as the device library reads it, in slots of 64 bytes. */
const SOURCE = {
  multi: bit(0, 0x02),
  hasAddress: bit(0, 0x04),
  bursts: u16(1),
  saturatedSum: u32(3),
  saturatedMin: u32(7),
  saturatedMax: u32(11),
  bytes: u32(15),
  bytesMin: u32(19),
  bytesMax: u32(23),
  clocks: u32(27),
  /** Of the sender's hardest-pushing burst. */
  maxLoadBytes: u32(31),
  maxLoadClocks: u32(35),
  mac: reversedMac(39),
  ip: reversedIp(45),
};
const SOURCE_SLOT = 64;

const BURST = {
  sequence: u16(0),
  missed: u16(2),
  sourceCount: u8(4),
  link1g: bit(5, 0xff),
  startClocks: u64(8),
  durationClocks: u32(16),
  bytes: u32(20),
  packets: u32(24),
  peakBytes: u32(28),
  saturatedClocks: u32(32),
};
const BURST_BYTES = 36;

const BURST_SENDER = {
  mac: reversedMac(0),
  ip: reversedIp(8),
  bytes: u32(24),
  packets: u32(28),
};
const BURST_SENDER_BYTES = 32;
/** A burst's sender has no flag for its address: all zeros are none. */
const NO_ADDRESS = "0.0.0.0";

interface Timed {
  /** The block's time, ns. */
  ts: number;
}

/** One finished second of a pipe's detector. */
export interface StreamSummary extends Timed, Decoded<typeof SUMMARY> {}

export interface StreamPeaks extends Decoded<typeof PEAKS> {}

/** Who sent the bursts of one finished second; no address is the empty text. */
export interface StreamSenderTable extends Timed, Decoded<typeof SENDER_TABLE> {
  entries: StreamSource[];
}

export interface StreamSource {
  mac: string;
  ip: string;
  /** Several senders, none dominant. */
  multi: boolean;
  /** Always 0: the table counts no frames. */
  packets: number;
  bursts: number;
  saturated: { sum: number; min: number; max: number };
  bytes: number;
  bytesMin: number;
  bytesMax: number;
  clocks: number;
  maxLoadBytes: number;
  maxLoadClocks: number;
}

export interface StreamBurst extends Timed, Decoded<typeof BURST> {
  sources: StreamBurstSender[];
}

export interface StreamBurstSender extends Decoded<typeof BURST_SENDER> {}

type FigureBody =
  | { kind: "summary"; summary: StreamSummary }
  | { kind: "peaks"; peaks: StreamPeaks }
  | { kind: "senders"; table: StreamSenderTable }
  | { kind: "burst"; burst: StreamBurst }
  /** An option that holds no figure we know, or not all of it. */
  | { kind: "unreadable" };

export type Figure = { port: PipeIndex } & FigureBody;

export const DETECTOR_INTERFACES = [6, 7];

/** Each figure stands on its own: those in front of a malformed end are kept. */
export function figuresOf(block: DataView): { figures: Figure[]; whole: boolean } {
  const start = PACKET_HEAD + Math.ceil(block.getUint32(20, true) / 4) * 4;
  if (!closed(block) || start > block.byteLength - 4) return { figures: [], whole: false };
  const { options, whole } = optionsOf(block, start);
  const ts = timeOf(block);
  const figures: Figure[] = [];
  for (const { code, at, length } of options) {
    if (code !== OPT_CUSTOM || length < CUSTOM_HEADER_BYTES) continue;
    const { subtype, port } = decode(CUSTOM_HEADER, block, at);
    if (port !== 0 && port !== 1) continue;
    const payload = { at: at + CUSTOM_HEADER_BYTES, length: length - CUSTOM_HEADER_BYTES };
    figures.push({ port, ...figureOf(subtype, block, payload, ts) });
  }
  return { figures, whole };
}

function figureOf(
  subtype: number,
  block: DataView,
  { at, length }: { at: number; length: number },
  ts: number,
): FigureBody {
  if (subtype === 1 && length >= SUMMARY_BYTES) {
    return { kind: "summary", summary: { ts, ...decode(SUMMARY, block, at) } };
  }
  if (subtype === 2 && length >= PEAKS_BYTES) {
    return { kind: "peaks", peaks: decode(PEAKS, block, at) };
  }
  if (subtype === 3 && length >= SENDER_TABLE_BYTES) {
    const slots = rows(at, length, SENDER_TABLE_BYTES, SOURCE_SLOT);
    const entries = slots.map((slot) => sourceOf(block, slot));
    return { kind: "senders", table: { ts, ...decode(SENDER_TABLE, block, at), entries } };
  }
  if (subtype === 4 && length >= BURST_BYTES) {
    const slots = rows(at, length, BURST_BYTES, BURST_SENDER_BYTES);
    const sources = slots.map((slot) => burstSenderOf(block, slot));
    return { kind: "burst", burst: { ts, ...decode(BURST, block, at), sources } };
  }
  return { kind: "unreadable" };
}

/** Where each whole row behind a figure's head begins. */
function rows(at: number, length: number, head: number, size: number): number[] {
  const count = Math.floor((length - head) / size);
  return Array.from({ length: count }, (_, index) => at + head + index * size);
}

function sourceOf(block: DataView, at: number): StreamSource {
  const { hasAddress, ip, saturatedSum, saturatedMin, saturatedMax, ...rest } = decode(
    SOURCE,
    block,
    at,
  );
  return {
    ...rest,
    ip: hasAddress ? ip : "",
    saturated: { sum: saturatedSum, min: saturatedMin, max: saturatedMax },
    packets: 0,
  };
}

function burstSenderOf(block: DataView, at: number): StreamBurstSender {
  const sender = decode(BURST_SENDER, block, at);
  return sender.ip === NO_ADDRESS ? { ...sender, ip: "" } : sender;
}
