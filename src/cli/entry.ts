/** A unit as the services that also run in the device host take it. */

import * as capture from "../main/capture.ts";
import { type Device, Manager, mac, versions } from "../main/device/index.ts";
import { die } from "./args.ts";
import type { UnitDescription } from "./units.ts";

export interface UnitEntry {
  readonly device: Device;
  readonly info: {
    readonly mac: string | null;
    readonly fpga: number | null;
    readonly firmware: string | null;
    readonly tenG: boolean;
  };
  /** The library's capture handle of the unit; 0 is one. */
  ddHandle: number | null;
}

/** The `Device` of the unit picked: its registers, its detector, its generator. */
export function deviceOf(unit: UnitDescription): Device {
  const found = new Manager().list().find((device) => mac(device) === unit.mac);
  return found ?? die("the device went away");
}

export async function openUnit(unit: UnitDescription): Promise<UnitEntry> {
  const device = deviceOf(unit);
  const known = versions(device);
  return {
    device,
    info: {
      mac: unit.mac,
      fpga: known?.fpga ?? null,
      firmware: known?.firmware ?? null,
      tenG: device.info.tenG,
    },
    ddHandle: await capture.handleForMac(unit.mac ?? ""),
  };
}
