/** Units as the device host lists them, and readings of them, for the window's tests. */

import type { DeviceList, ListedDevice } from "../../src/core/shared/devices.ts";
import type { Reading } from "../../src/core/shared/reading.ts";

/** A 10 Gb/s unit that meets every requirement, unless it is told to be another. */
export const unit = (id: number, more: Partial<ListedDevice> = {}): ListedDevice => ({
  id,
  family: 2,
  name: "Kelvane Heron+",
  model: "Kelvane Heron+",
  variant: null,
  type: 5,
  sfp: true,
  tenG: true,
  driver: "1.13.4.0",
  firmware: "0.2.5.17",
  fpga: 480,
  fpgaKind: "capture",
  captureMb: "ok",
  gps: false,
  opts: 0x2cf,
  apiVersion: "2.6.2.0",
  mac: `02:00:00:00:00:${id.toString(16).padStart(2, "0")}`,
  usbMode: 3,
  portMap: [0, 1],
  updating: false,
  ...more,
});

export const listing = (...devices: ListedDevice[]): DeviceList => ({
  available: true,
  simulated: false,
  recovery: false,
  legend: null,
  devices,
});

export const reading = (id: number, more: Partial<Reading> = {}): Reading => ({
  id,
  at: Date.now(),
  links: { raw: 3, a: true, b: true },
  speedMode: [false, false],
  inline: false,
  ...more,
});
