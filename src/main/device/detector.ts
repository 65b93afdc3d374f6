import { CLOCK_NS, WINDOW_CLOCKS } from "../../core/shared/detectorclock.ts";
import type { DetectorStatus, SecondSummary } from "../../core/shared/microburst.ts";
import { BOTH, type PortIndex } from "../../core/shared/ports.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import type { Device } from "./device.ts";
import { fpgaPoke, REG, versions } from "./registers.ts";

/** The detector's four load tiers, as fractions of the link rate. */
export const MB_TIER_FRACTION = [0.9375, 0.5, 0.25, 0.1] as const;
/** The three peak-hold windows, in detector clocks. */
export const MB_WINDOW_CLOCKS = WINDOW_CLOCKS;
export const MB_CLOCK_NS = CLOCK_NS;

/**
 * From this FPGA version the windows stretch at 1 Gb/s, to hold the same volume at either rate, and
 * finished seconds tell their peaks too.
 */
const FPGA_WINDOWS = 393;
/** Finished seconds a unit holds when its event ring does not say. */
const DEFAULT_DEPTH = 4;

export function microburst(device: Device, port: number, clearPeaks = true): DetectorStatus | null {
  const status = capture.microburstStatus(device.id, port, clearPeaks);
  if (!status) return null;
  return withLoad(status, windowScale(status, fpgaVersion(device)));
}

/** How many times longer the windows and the duration bins last than at 10 Gb/s. */
export const windowScale = (
  { link1g }: Pick<DetectorStatus, "link1g">,
  fpga: number | null | undefined,
): 1 | 8 => (link1g && (fpga ?? 0) >= FPGA_WINDOWS ? 8 : 1);

/** Adds the load of each peak-hold window, in percent of what the link carries in it. */
export function withLoad(status: capture.MicroburstStatus, scale: 1 | 8): DetectorStatus {
  const bytesPerClock = status.linkBytesPerClock || (status.link1g ? 0.8 : 8);
  const windowPct = MB_WINDOW_CLOCKS.map((clocks, i) => {
    const capacity = clocks * scale * bytesPerClock;
    return Math.min(100, (100 * (status.windowPeakBytes[i] ?? 0)) / capacity);
  });
  return { ...status, bytesPerClock, windowScale: scale, windowPct, peakPct: windowPct[1] ?? 0 };
}

/** Read until the unit answers once, then kept: each look costs a transaction. */
export function fpgaVersion(device: Device): number | null {
  device.fpgaVersion ??= versions(device)?.fpga ?? null;
  return device.fpgaVersion;
}

/** What the port's detector gathered in the last finished second. */
export function microburstSummary(device: Device, port: number): SecondSummary | null {
  const second = capture.microburstSummary(device.id, port);
  if (second && (fpgaVersion(device) ?? 0) < FPGA_WINDOWS) delete second.winPeakBytes;
  return second;
}

/** Who sent the bursts of one finished second; `back` counts seconds before the newest. */
export function microburstSources(device: Device, port: number, back = 0) {
  const sources = capture.microburstSources(device.id, port, back);
  return sources && { ...sources, depth: heldSeconds(device) };
}

function heldSeconds(device: Device): number {
  if (device.ringDepth === null) {
    const ring = microburstRing(device);
    if (ring) device.ringDepth = ring.depth || DEFAULT_DEPTH;
  }
  return device.ringDepth ?? DEFAULT_DEPTH;
}

export function microburstRing(device: Device) {
  return capture.microburstRing(device.id);
}

/** A recorded burst by its number, counted from 1; null once the unit has overwritten it. */
export function microburstEvent(device: Device, port: number, number: number) {
  return capture.microburstEvent(device.id, port, number);
}

export function microburstEnable(device: Device, port: number, on: boolean): boolean {
  if (on) device.detectorOnAt.set(port, performance.now());
  else device.detectorOnAt.delete(port);
  return capture.microburstEnable(device.id, port, on);
}

/** The ports whose detectors are off; none of a unit that does not say. */
export const detectorsOff = (device: Device): PortIndex[] =>
  BOTH.filter((port) => insist(() => microburst(device, port, false))?.enabled === false);

/**
 * Writes the mask of the unit's functions. The unit turns both detectors on with it: those that were off
 * are off afterwards.
 */
export function writeFunctions(device: Device, mask: number): boolean {
  const off = detectorsOff(device);
  const written = insist(() => fpgaPoke(device, REG.FEATURES, [mask]));
  for (const port of off) microburstEnable(device, port, false);
  return written;
}

/** Measures the port against 1 Gb/s or against its own rate; nothing changes on the wire. */
export function microburstSetRate(device: Device, port: number, force1g: boolean): boolean {
  const taken = insist(() => capture.microburstSetRate(device.id, port, force1g));
  if (taken) device.measured1G[force1g ? "add" : "delete"](port);
  return taken;
}

/** For a unit that may have started anew, and so forgotten it. */
export function renewDetectorRates(device: Device): void {
  for (const port of device.measured1G) microburstSetRate(device, port, true);
}

export function microburstGetRate(device: Device, port: number) {
  return insist(() => capture.microburstGetRate(device.id, port));
}
