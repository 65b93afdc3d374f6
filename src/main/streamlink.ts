/**
 * What a 10 Gb/s unit sends beside its frames: drained from the driver into the unit's reader once a
 * pass, and on demand for the Link Scope.
 */

import { appendFileSync } from "node:fs";
import * as testlock from "../core/basics/testlock.ts";
import { SECTIONS_DRIVER, sectionsReady } from "../core/gates.ts";
import type { Refused } from "../core/shared/bridge.ts";
import { messageOf } from "../core/shared/failure.ts";
import type { StreamState } from "../core/shared/microburst.ts";
import type { Reading } from "../core/shared/reading.ts";
import { patience, wasRefused } from "./capture/refusals.ts";
import * as capture from "./capture.ts";
import * as device from "./device/index.ts";
import type { UnitEntry } from "./devicehost/entry.ts";
import * as features from "./features.ts";
import type { StreamPicture } from "./streamlink/pipes.ts";
import { StreamLink } from "./streamlink/reader.ts";

export { linkReading, pageSummary } from "./streamlink/readings.ts";
export { StreamLink };

/** A unit's stream as far as it was drained. */
export interface Drained {
  readonly reader: StreamLink;
  bytes: number;
  /** What the last pass found in it. */
  link?: StreamPicture;
  /** The unit was seen to let its blocks out. */
  on: boolean;
  /** Told of each answer whether it was a refusal: true once the driver refuses for good. */
  readonly refuses: (isRefused: boolean) => boolean;
  /** The driver keeps no blocks: it is not asked again before then. */
  unsupportedUntil: number;
  sectionsWarned: boolean;
}

function streamOf(entry: UnitEntry): Drained {
  entry.stream ??= {
    reader: new StreamLink(),
    bytes: 0,
    on: false,
    refuses: patience(REFUSED_MS),
    unsupportedUntil: 0,
    sectionsWarned: false,
  };
  return entry.stream;
}

/** The bit of the unit's function mask that lets the stream blocks out. */
const STREAM_BLOCKS = 0x20;
const REFUSED_MS = 3000;
const UNSUPPORTED_WAIT_MS = 30_000;

export function streamPoll(entry: UnitEntry, reading: Reading): void {
  const { id, fpga, driver } = entry.info;
  const stream = streamOf(entry);
  if (!sectionsReady(entry)) {
    if (!stream.sectionsWarned) {
      const needed = SECTIONS_DRIVER.join(".");
      console.log(
        `[device ${id}: FPGA ${fpga} needs driver ${needed} for the detector and Link Scope data (${driver ?? "?"} installed)]`,
      );
    }
    stream.sectionsWarned = true;
    reading.stream = { unsupported: true, driver: true };
    return;
  }
  const waitUntil = stream.unsupportedUntil;
  if (performance.now() < waitUntil) return;
  const drained = streamDrain(entry);
  const isRefused = !drained && wasRefused();
  // what the driver keeps meanwhile comes with the next answer
  if (!stream.refuses(isRefused) && isRefused) return;
  if (!drained) {
    // One that answers nothing else either was unplugged: that says nothing about its driver.
    if (!device.fpgaPeek(entry.device, device.REG.FEATURES)) return;
    if (waitUntil === 0) {
      console.log(
        `[device ${id}: the driver does not keep the stream blocks (it needs 1.4.20) - no statistics or microburst figures until it does]`,
      );
    }
    stream.unsupportedUntil = performance.now() + UNSUPPORTED_WAIT_MS;
    reading.stream = { unsupported: true };
    return;
  }
  stream.unsupportedUntil = 0;
  holdStreamUp(entry, stream);
  reading.stream = takePicture(stream);
}

/**
 * The unit's firmware rewrites its function mask at every start of a data path, so the bit is looked
 * after in every pass. It goes up only once the driver has answered a read: one that keeps no stream
 * blocks would take a statistics block for a broken transfer.
 */
function holdStreamUp(entry: UnitEntry, stream: Drained): void {
  const mask = device.fpgaPeek(entry.device, device.REG.FEATURES)?.[0];
  if (mask === undefined) return;
  if (!(mask & STREAM_BLOCKS) && !letBlocksOut(entry)) return;
  if (!stream.on) {
    stream.on = true;
    console.log(`[device ${entry.info.id}: stream blocks on (0x0120 bit 5)]`);
  }
}

export const letBlocksOut = (unit: Parameters<typeof features.setFunctions>[0]): boolean =>
  features.setFunctions(unit, STREAM_BLOCKS);

function takePicture(stream: Drained): StreamState {
  const { reader, bytes } = stream;
  try {
    stream.link = reader.link();
  } catch (failure) {
    return { error: messageOf(failure) };
  }
  return { bytes, sections: reader.sections, resyncs: reader.mbResyncs };
}

/** The bytes drained, none when nothing waited; null when the library or the driver refuses. */
export function streamDrain(entry: UnitEntry): Buffer | null {
  const bytes = capture.streamBlocks(entry.info.id);
  if (!bytes) return null;
  const stream = streamOf(entry);
  stream.reader.feed(bytes);
  stream.bytes += bytes.length;
  dump(bytes);
  return bytes;
}

function dump(bytes: Uint8Array): void {
  const file = process.env.KV_STREAMDUMP;
  if (!file) return;
  try {
    appendFileSync(file, bytes);
  } catch {
    // A dump for a developer never stands in the way of the readings.
  }
}

/**
 * The Link Scope bytes that came beside the capture since the last read. A self test ends a scan: it
 * changes what the receivers get, and each read would cost it frames.
 */
export function eyeRead(entry: UnitEntry): { data: Buffer; gap: boolean } | Refused | null {
  if (testlock.isTested(entry.info.mac)) return { error: testlock.RUNS_ALREADY };
  if (!sectionsReady(entry)) return null;
  streamDrain(entry);
  return streamOf(entry).reader.takeEye();
}
