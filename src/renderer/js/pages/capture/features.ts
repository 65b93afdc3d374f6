/** The features of a unit that decide what it puts into a capture. */

import type { DeviceFeatures } from "../../../../core/shared/unitrecords.ts";

/**
 * Describes the unit's features that the Capture page offers, as data from which format.ts builds
 * its switch lines. Each entry's field names the feature that the switch reads and writes as 1 or
 * 0, and OWNED gathers those fields for the feature form, adding SlicingLength, which is typed
 * rather than switched.
 */
export interface FormatSwitch {
  readonly field: keyof DeviceFeatures;
  readonly label: string;
  readonly help: string;
}

/**
 * The order here is the order on the page. "as const satisfies" checks each field against
 * DeviceFeatures yet keeps its literal name in the type.
 */
export const SWITCHES = [
  {
    field: "EnableTimestamps",
    label: "Enable timestamps in live capture",
    help: "Prepend the hardware timestamp header to every captured frame.",
  },
  {
    field: "SyncTimestamps",
    label: "Synchronize timestamps",
    help: "Re-align the hardware timestamp with the PC clock once per second.",
  },
  {
    field: "TransmitCrcErrors",
    label: "Transmit CRC errors",
    help: "Forward frames with a bad FCS to the capture instead of dropping them.",
  },
  {
    field: "KeepCRC32Field",
    label: "Keep CRC32",
    help: "Keep the four FCS bytes at the end of every captured frame.",
  },
  {
    field: "DisablePortA",
    label: "Disable Port A",
    help: "Ignore port A: nothing received on it reaches the capture.",
  },
  {
    field: "DisablePortB",
    label: "Disable Port B",
    help: "Ignore port B: nothing received on it reaches the capture.",
  },
  {
    field: "Slicing",
    label: "Packet slicing",
    help: "Truncate every captured frame to the slice length below.",
  },
] as const satisfies readonly FormatSwitch[];

/**
 * Replaces the wording of the Slicing entry on a unit without OPT.SLICING; the switch still sets
 * the same field.
 */
export const FIXED_SLICING = {
  label: "Packet slicing (128B)",
  help: "Truncate every captured frame to 128 bytes. This family cuts at a fixed length: there is nothing to set.",
} as const;

/** What the Capture page's Save is about; the rest of the block belongs to other pages. */
export const OWNED: readonly (keyof DeviceFeatures)[] = [
  ...SWITCHES.map(({ field }) => field),
  "SlicingLength",
];
