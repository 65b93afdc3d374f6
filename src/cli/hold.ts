import { describe } from "../core/describe.ts";
import type { CaptureUnit } from "../core/memcapture.ts";
import type { DeviceInfo } from "../core/shared/devices.ts";
import * as capture from "../main/capture.ts";
import { Manager } from "../main/device/index.ts";
import { unanswered } from "./answers.ts";
import type { UnitDescription } from "./units.ts";

export interface HeldUnit extends CaptureUnit {
  readonly info: DeviceInfo;
}

/**
 * The unit as the work that the tool shares with the device host takes it: one `Device` for the
 * whole run, with what that work remembers of it. What it switches on ends in a `finally`.
 */
export async function hold(unit: UnitDescription): Promise<HeldUnit> {
  const { handle, mac } = unit;
  const device = new Manager().find(handle);
  const info = device && describe(device);
  if (!info || info.mac !== mac) return unanswered(unit);
  return { device, info, ddHandle: await capture.handleForMac(mac ?? "") };
}
