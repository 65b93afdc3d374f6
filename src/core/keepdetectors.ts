/** The microburst detectors of a unit whose data path is about to start. */

import * as device from "../main/device/index.ts";
import { FPGA_DETECTOR, FPGA_STREAM } from "./shared/bitstreams.ts";
import type { DeviceInfo } from "./shared/devices.ts";
import { BOTH } from "./shared/ports.ts";

/**
 * Starts a capture. Units of before the stream turn both detectors on with it: those that were off
 * are off afterwards, whether anybody ever chose so or not.
 */
export async function keepDetectors<Started>(
  { device: unit, info }: { device: device.Device; info: Pick<DeviceInfo, "tenG" | "fpga"> },
  start: () => Promise<Started>,
): Promise<Started> {
  const fpga = info.fpga ?? 0;
  const affected = info.tenG && fpga >= FPGA_DETECTOR && fpga < FPGA_STREAM;
  const off = BOTH.filter(
    (port) => affected && device.microburst(unit, port, false)?.enabled === false,
  );
  try {
    return await start();
  } finally {
    for (const port of off) device.microburstEnable(unit, port, false);
  }
}
