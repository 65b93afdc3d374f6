/** What the device host says about the units attached: the device list and its info records. */

import type { PerPort } from "./ports.ts";
import { wording } from "./wording.ts";

/** How fast a unit's USB link is. */
export const USB_MODES: ReadonlyMap<number, string> = new Map([
  [1, wording("Full Speed")],
  [2, wording("High Speed")],
  [3, wording("Super Speed")],
]);

/** A unit's identity, read once when the unit is found and kept while it stays listed. */
export interface DeviceInfo {
  readonly id: number;
  readonly family: number;
  readonly name: string;
  readonly model: string;
  readonly variant: string | null;
  readonly type: number | null;
  readonly sfp: boolean;
  readonly tenG: boolean;
  /** Versions: null when the unit does not tell them. */
  readonly driver: string | null;
  readonly firmware: string | null;
  readonly fpga: number | null;
  /** The firmware a 10 Gb/s unit runs. */
  readonly fpgaKind: "capture" | "generator" | null;
  /** Whether capture files can carry the microburst records, or wait for a newer driver. */
  readonly captureMb: "ok" | "driver" | null;
  readonly gps: boolean;
  /** The capability mask, never below basic and SPAN. */
  readonly opts: number;
  readonly apiVersion: string | null;
  readonly mac: string | null;
  /** By the keys of `USB_MODES`; 0 unknown. */
  readonly usbMode: number;
  /** The unit's own index of port A and of port B. */
  readonly portMap: PerPort<number>;
}

/** What a unit does not run yet, since it has not restarted since its flash was written. */
export interface WrittenFirmware {
  readonly flash: "fx3" | "fpga";
  /** The write came to its end; a part of an image does not start. */
  readonly whole: boolean;
}

export interface ListedDevice extends DeviceInfo {
  /** The unit's flash is being written, and nothing else can be asked of it. */
  readonly updating: boolean;
  /** It is another program that writes. */
  readonly updatedElsewhere?: boolean;
  readonly written?: WrittenFirmware | null;
}

/** What anybody is told who wants something of a unit that is being updated. */
export const BEING_WRITTEN = wording(
  "the firmware of this Kelvane is being written: leave it plugged in until that is done",
);

/** The Manager itself writes the unit's flash. */
export const isUpdatedHere = ({ updating, updatedElsewhere }: ListedDevice): boolean =>
  updating && !updatedElsewhere;

/** One capability bit as the device library names it. */
export interface CapabilityEntry {
  readonly bit: number;
  readonly key: string;
  readonly label: string;
  readonly description: string;
}

export type RecoveryState = boolean | "nodriver";

export interface UsableDeviceList {
  /** Whether a unit waits in its USB boot loader, where it cannot be listed. */
  readonly recovery: RecoveryState;
  readonly available: true;
  /** The units are simulated ones, for want of a device library. */
  readonly simulated: boolean;
  readonly legend: readonly CapabilityEntry[] | null;
  readonly devices: readonly ListedDevice[];
}

export interface UnusableDeviceList {
  readonly available: false;
  readonly devices: readonly [];
  /** Why the device library would not load, in the loader's own words. */
  readonly reason: string | null;
}

export type DeviceList = UsableDeviceList | UnusableDeviceList;
