/**
 * The microburst detectors' part of a reading. Older bitstreams answer through registers, newer ones
 * send their figures beside the frames.
 */

import { FPGA_DETECTOR, FPGA_STREAM, FPGA_SUMMARY } from "../../core/shared/bitstreams.ts";
import { BOTH, type PerPort } from "../../core/shared/ports.ts";
import type { Reading } from "../../core/shared/reading.ts";
import * as device from "../device/index.ts";
import * as features from "../features.ts";
import * as streamlink from "../streamlink.ts";
import type { UnitEntry } from "./entry.ts";

/** What was taken of the figures that a unit keeps in its registers. */
export interface FiguresTaken {
  /** Per port the number of the last burst. */
  readonly seen: PerPort<number>;
  /** Per port the sequence of the last sender table. */
  readonly srcSeq: PerPort<number | null>;
}

function takenOf(entry: UnitEntry): FiguresTaken {
  entry.detectorFigures ??= { seen: [0, 0], srcSeq: [null, null] };
  return entry.detectorFigures;
}

/** The first bitstream that tells who sent the bursts. */
const FPGA_SENDERS = 389;

export function readDetectors(entry: UnitEntry, reading: Reading): void {
  const fpga = entry.info.fpga ?? 0;
  if (fpga >= FPGA_STREAM) {
    streamlink.streamPoll(entry, reading);
    streamlink.linkReading(entry, reading, features.stateOf(entry).microburst);
    return;
  }
  if (fpga >= FPGA_DETECTOR) {
    // They count on while they are read: the time is that of neither call's beginning.
    const a = device.microburst(entry.device, 0);
    reading.microburstAt = Date.now();
    const b = device.microburst(entry.device, 1);
    reading.microburst = features.reconcile(entry, [a, b]);
    readBursts(entry, reading);
  }
  if (fpga >= FPGA_SUMMARY) {
    reading.summary = [
      device.microburstSummary(entry.device, 0),
      device.microburstSummary(entry.device, 1),
    ];
  }
  if (fpga >= FPGA_SENDERS) readSenders(entry, reading);
}

const BURSTS_PER_PASS = 6;

/** The bursts that the unit recorded since the last pass. */
function readBursts(entry: UnitEntry, reading: Reading): void {
  const ring = device.microburstRing(entry.device);
  if (!ring) return;
  reading.ring = ring;
  reading.events = [];
  const { seen } = takenOf(entry);
  for (const port of BOTH) {
    const last = ring.written[port] ?? 0;
    // A unit that started anew counts from 1 again.
    const before = seen[port] <= last ? seen[port] : 0;
    // More bursts may come than are read: what the unit has overwritten is not asked for.
    seen[port] = Math.max(before, last - ring.depth);
    const end = Math.min(last, seen[port] + BURSTS_PER_PASS);
    while (seen[port] < end) {
      seen[port]++;
      const burst = device.microburstEvent(entry.device, port, seen[port]);
      if (burst) reading.events.push(burst);
    }
  }
}

/** The sender tables of the seconds finished since the last pass, stamped a second apart. */
function readSenders(entry: UnitEntry, reading: Reading): void {
  reading.senders = [];
  const { srcSeq } = takenOf(entry);
  for (const port of BOTH) {
    const newest = device.microburstSources(entry.device, port);
    const last = srcSeq[port];
    if (!newest?.valid || newest.sequence === last) continue;
    // A pass that breaks off in the older seconds must not ask for them again.
    srcSeq[port] = newest.sequence;
    const missed = last === null ? 1 : (newest.sequence - last) & 0xffff;
    const tables = [{ ...newest, port, at: reading.at }];
    // The depth may count bursts, so the first second that is gone ends the look back.
    for (let back = 1; back < Math.min(missed, newest.depth); back++) {
      const older = olderTable(entry, port, back, (newest.sequence - back) & 0xffff);
      if (!older) break;
      tables.unshift({ ...older, port, at: reading.at - back * 1000 });
    }
    reading.senders.push(...tables);
  }
}

/** The table of that second. One that ends between two reads moves the others further back. */
function olderTable(entry: UnitEntry, port: number, back: number, sequence: number) {
  for (const place of [back, back + 1]) {
    const table = device.microburstSources(entry.device, port, place);
    if (table?.valid && table.sequence === sequence) return table;
  }
  return null;
}
