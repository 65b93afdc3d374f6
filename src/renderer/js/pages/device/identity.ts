/** The lines of a unit's identity, and what is expected of its versions. */

import { type DeviceInfo, USB_MODES } from "../../../../core/shared/devices.ts";
import type { FirmwareImage } from "../../../../core/shared/unitrecords.ts";
import { fpgaText } from "../../../../core/shared/versions.ts";
import type { FlashKind } from "../../fwflash.ts";
import { t } from "../../i18n.ts";
import { shortfalls } from "../../requires.ts";

export interface IdentityRow {
  readonly label: string;
  value(device: DeviceInfo): string | null;
  /** The requirement the value is held against. */
  readonly requirement?: string;
  /** What an update of it writes. */
  readonly flash?: FlashKind;
}

const buildText = (fpga: number | null) => (fpga === null ? null : fpgaText(fpga));

const MODEL = { label: "Model", value: (unit: DeviceInfo) => unit.model || unit.name };
const VARIANT = { label: "Variant", value: (unit: DeviceInfo) => unit.variant };
const MAC = { label: "MAC address", value: (unit: DeviceInfo) => unit.mac };
const USB = {
  label: "USB speed",
  value: (unit: DeviceInfo) => t(USB_MODES.get(unit.usbMode) ?? "Not available"),
};
const API: IdentityRow = {
  label: "API version",
  value: (unit) => unit.apiVersion,
  requirement: "API library",
};
const DRIVER: IdentityRow = {
  label: "Driver version",
  value: (unit) => unit.driver,
  requirement: "driver",
};
const SOFTWARE: IdentityRow = {
  label: "SW firmware",
  value: (unit) => unit.firmware,
  requirement: "SW firmware",
  flash: "fx3",
};
const HARDWARE: IdentityRow = {
  label: "HW firmware",
  value: (unit) => buildText(unit.fpga),
  requirement: "HW firmware",
  flash: "fpga",
};

export const IDENTITY: readonly IdentityRow[] = [
  MODEL,
  VARIANT,
  API,
  DRIVER,
  SOFTWARE,
  HARDWARE,
  MAC,
  USB,
];

const REPORTED: readonly IdentityRow[] = [
  MODEL,
  VARIANT,
  MAC,
  SOFTWARE,
  HARDWARE,
  DRIVER,
  API,
  USB,
];

export const identityFacts = (device: DeviceInfo) =>
  REPORTED.map(({ label, value }) => [t(label), value(device) || "—"] as const);

export interface Verdict {
  /** The version that is needed, or null when all is well. */
  readonly want: string | null;
  /** An image that helps is shipped. */
  readonly update: boolean;
}

/**
 * Null for a line that is not judged. The bitstream is held against the one shipped for the role
 * the unit runs, the others against what the Manager needs.
 */
export function judge(
  row: IdentityRow,
  device: DeviceInfo,
  shipped: FirmwareImage | null,
): Verdict | null {
  if (!row.requirement || !row.value(device)) return null;
  const want = shortfalls(device).find(({ what }) => what === row.requirement)?.want ?? null;
  if (row !== HARDWARE) return { want, update: want !== null && row.flash !== undefined };
  const newer = shipped !== null && (device.fpga ?? 0) < Number.parseInt(shipped.version, 10);
  return newer ? { want: shipped.version, update: true } : { want, update: false };
}
