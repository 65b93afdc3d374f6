/** The microburst detectors of a unit whose data path is about to start. */

import * as device from "../main/device/index.ts";
import { FPGA_DETECTOR } from "./shared/bitstreams.ts";
import type { DeviceInfo } from "./shared/devices.ts";
import type { PortIndex } from "./shared/ports.ts";

interface Unit {
  readonly device: device.Device;
  readonly info: Pick<DeviceInfo, "tenG" | "fpga">;
}

/** The ports whose detectors are off. */
export function detectorsOff({ device: unit, info }: Unit): PortIndex[] {
  return info.tenG && (info.fpga ?? 0) >= FPGA_DETECTOR ? device.detectorsOff(unit) : [];
}

/**
 * Starts a capture. The unit turns both detectors on with it: those that were off are off afterwards,
 * whether anybody ever chose so or not. One that is switched on meanwhile stays on: a disk may be long
 * in waking up, and a self test takes minutes.
 */
export async function keepDetectors<Started>(
  unit: Unit,
  start: () => Promise<Started>,
): Promise<Started> {
  const began = performance.now();
  const off = detectorsOff(unit);
  try {
    return await start();
  } finally {
    for (const port of off) {
      const isChosen = (unit.device.detectorOnAt.get(port) ?? 0) >= began;
      if (!isChosen) device.microburstEnable(unit.device, port, false);
    }
  }
}
