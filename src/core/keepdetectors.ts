/** The microburst detectors of a unit whose data path is about to start. */

import * as device from "../main/device/index.ts";
import { notedDetector } from "./detectornotes.ts";
import { FPGA_DETECTOR } from "./shared/bitstreams.ts";
import type { DeviceInfo } from "./shared/devices.ts";
import { BOTH, type PortIndex } from "./shared/ports.ts";

interface Unit {
  readonly device: device.Device;
  readonly info: Pick<DeviceInfo, "mac" | "tenG" | "fpga">;
}

/** Those that are on only while a capture starts. */
const starting = new WeakMap<device.Device, readonly PortIndex[]>();

/** The ports whose detectors are off. */
export function detectorsOff({ device: unit, info }: Unit): PortIndex[] {
  if (!info.tenG || (info.fpga ?? 0) < FPGA_DETECTOR) return [];
  const off = [...device.detectorsOff(unit), ...(starting.get(unit) ?? [])];
  return BOTH.filter((port) => off.includes(port));
}

/**
 * Starts a capture. The unit turns both detectors on with it: those that were off are off afterwards,
 * whether anybody ever chose so or not. One that is switched on meanwhile, here or by a script, stays
 * on: a disk may be long in waking up, and a self test takes minutes.
 */
export async function keepDetectors<Started>(
  unit: Unit,
  start: () => Promise<Started>,
): Promise<Started> {
  const began = performance.now();
  const isNoted = (port: PortIndex) => notedDetector(unit.info.mac, port) === true;
  const off = detectorsOff(unit);
  const noted = off.filter(isNoted);
  starting.set(unit.device, off);
  try {
    return await start();
  } finally {
    starting.delete(unit.device);
    for (const port of off) {
      const isScripts = isNoted(port) && !noted.includes(port);
      const isChosen = isScripts || (unit.device.detectorOnAt.get(port) ?? 0) >= began;
      if (!isChosen) device.microburstEnable(unit.device, port, false);
    }
  }
}
