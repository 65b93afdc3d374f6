/** What the Manager needs underneath it, and what a unit falls short of. */

import type { DeviceInfo } from "../../core/shared/devices.ts";
import { fpgaText, versionPieces } from "../../core/shared/versions.ts";

/** The lowest versions the window works with; drivers in the Windows numbering. */
export const REQUIRES = {
  firmware: "0.2.5.17",
  api: "2.6.2.0",
  driver: "1.4.17.0",
  /** SFP units only: the counters and the link register the Manager reads exist from here. */
  fpgaSfp: 332,
} as const;

/** Said where the unit's firmware tells more than the driver passes on. */
export const NEEDS_DRIVER = "Needs a newer Kelvane driver on this computer.";

/** The first driver that carries a feature in every build of that version. */
export const DRIVER_FEATURES: ReadonlyMap<string, string> = new Map([
  ["captureMetadata", "1.4.18.0"],
  ["interfaceNames", "1.4.19.0"],
]);

type Versions = Pick<DeviceInfo, "firmware" | "apiVersion" | "driver" | "fpga" | "sfp">;

export interface Shortfall {
  readonly what: string;
  readonly have: string;
  readonly want: string;
}

/** Dotted versions in numerical order. */
export function cmpVersion(a: string | null | undefined, b: string | null | undefined): -1 | 0 | 1 {
  const [left, right] = [versionPieces(a), versionPieces(b)];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0);
    if (difference !== 0) return difference < 0 ? -1 : 1;
  }
  return 0;
}

/** What is too old on a unit. A version not read yet is not judged. */
export function shortfalls(device: Partial<Versions> | null | undefined): Shortfall[] {
  if (!device) return [];
  const found: Shortfall[] = [];
  const versions = [
    ["SW firmware", device.firmware, REQUIRES.firmware],
    ["API library", device.apiVersion, REQUIRES.api],
    ["driver", device.driver, REQUIRES.driver],
  ] as const;
  for (const [what, have, want] of versions) {
    if (have && cmpVersion(have, want) < 0) found.push({ what, have, want });
  }
  const { fpga } = device;
  if (fpga === 0) {
    found.push({ what: "HW firmware", have: "none", want: "a bitstream" });
  } else if (device.sfp && fpga && fpga < REQUIRES.fpgaSfp) {
    found.push({ what: "HW firmware", have: fpgaText(fpga), want: fpgaText(REQUIRES.fpgaSfp) });
  }
  return found;
}

/**
 * Null while the driver's version is not known. What the device host itself asks of a driver, on each
 * system by its own numbers, stands in `core/gates.ts`.
 */
export function driverHas(
  device: Partial<Pick<DeviceInfo, "driver">> | null | undefined,
  feature: string,
): boolean | null {
  const since = DRIVER_FEATURES.get(feature);
  if (since === undefined) return true;
  return device?.driver ? cmpVersion(device.driver, since) >= 0 : null;
}
