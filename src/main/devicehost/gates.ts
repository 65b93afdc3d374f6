/**
 * What a unit's versions allow, and which of two stream blocks is the newer one. The driver numbers
 * its versions differently on each platform.
 */

import { FPGA_SECTIONS } from "../../core/shared/bitstreams.ts";
import type { PortIndex } from "../../core/shared/ports.ts";
import { versionAtLeast } from "../../core/shared/versions.ts";
import * as capture from "../capture.ts";
import type { UnitEntry } from "./entry.ts";

type Version = readonly number[];

function firstDriver(on: { win32: Version; linux: Version; darwin: Version }): Version {
  const { platform } = process;
  return platform === "linux" || platform === "darwin" ? on[platform] : on.win32;
}

/** Writes a capture file's identity records. */
export const META_DRIVER = firstDriver({
  win32: [1, 4, 18],
  linux: [1, 13, 0],
  darwin: [2, 2, 0],
});

/**
 * Cuts the stream sections out of the capture. An older one takes every request that carries
 * sections for a reserved one and passes no frame on.
 */
export const SECTIONS_DRIVER = firstDriver({
  win32: [1, 4, 26],
  linux: [1, 12, 0],
  darwin: [2, 1, 0],
});

/** Fills a capture file's statistics blocks by itself. */
export const STATS_DRIVER = firstDriver({
  win32: [1, 4, 31],
  linux: [1, 13, 0],
  darwin: [2, 3, 0],
});

/** Puts the microburst records back into a capture when asked. */
export const MBREC_DRIVER = firstDriver({
  win32: [1, 4, 38],
  linux: [1, 13, 4],
  darwin: [2, 3, 2],
});

export function driverAtLeast(entry: Pick<UnitEntry, "info">, wanted: Version): boolean {
  return versionAtLeast(entry.info.driver, wanted);
}

/** Whether the unit's stream can be read: its driver knows the sections, or it sends none. */
export function sectionsReady(entry: Pick<UnitEntry, "info">): boolean {
  return (entry.info.fpga ?? 0) < FPGA_SECTIONS || driverAtLeast(entry, SECTIONS_DRIVER);
}

/** A numbered item of the stream: a second, a sender table or a burst. */
export interface Numbered {
  /** Wraps at 16 bits. */
  sequence: number;
  /** The unit's time counter, ns; 0 when the item has none. */
  ts: number;
}

/** The last item taken. */
export interface StreamMark {
  seq: number;
  ts: number;
}

export function streamMark(block: Numbered): StreamMark {
  return { seq: block.sequence, ts: block.ts };
}

export function newerSeq(sequence: number, last: number | null): boolean {
  if (last === null) return true;
  const ahead = (sequence - last) & 0xffff;
  return ahead >= 1 && ahead <= 0x7fff;
}

/**
 * The time stamp decides before the sequence: a capture start makes the unit count its blocks from
 * the beginning again, while its time counter runs on.
 */
export function fresher(block: Numbered, mark: StreamMark | null): boolean {
  if (mark === null) return true;
  if (block.ts !== 0 && mark.ts !== 0 && block.ts !== mark.ts) return block.ts > mark.ts;
  return newerSeq(block.sequence, mark.seq);
}

const RATE_KEPT_MS = 2000;

/**
 * The rate the port's detector measures against: true at 1 Gb/s, false at 10 Gb/s, undefined where
 * the unit has no such control. It changes only when someone sets it, so the answer is kept.
 */
export function detectorRate(
  entry: Pick<UnitEntry, "info" | "mbRate" | "mbRateAt">,
  port: PortIndex,
): boolean | undefined {
  entry.mbRate ??= [undefined, undefined];
  entry.mbRateAt ??= [-Infinity, -Infinity];
  const now = performance.now();
  if (now - entry.mbRateAt[port] > RATE_KEPT_MS) {
    entry.mbRateAt[port] = now;
    entry.mbRate[port] = capture.microburstGetRate(entry.info.id, port)?.is1g;
  }
  return entry.mbRate[port];
}
