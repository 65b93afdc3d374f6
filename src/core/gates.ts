/** What a unit's driver allows. It numbers its versions differently on each platform. */

import { FPGA_SECTIONS } from "./shared/bitstreams.ts";
import type { DeviceInfo } from "./shared/devices.ts";
import { versionAtLeast } from "./shared/versions.ts";

type Version = readonly number[];
type Known = { readonly info: DeviceInfo };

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

export function driverAtLeast(entry: Known, wanted: Version): boolean {
  return versionAtLeast(entry.info.driver, wanted);
}

/** Whether the unit's stream can be read: its driver knows the sections, or it sends none. */
export function sectionsReady(entry: Known): boolean {
  return (entry.info.fpga ?? 0) < FPGA_SECTIONS || driverAtLeast(entry, SECTIONS_DRIVER);
}
