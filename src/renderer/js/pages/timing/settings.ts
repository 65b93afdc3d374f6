/** The settings of a unit's clock, as a table: each is one field of the unit's features. */

import type { DeviceFeatures } from "../../../../core/shared/unitrecords.ts";
import { frow, type Option, select, switchLine } from "../../ui.ts";

/**
 * Having options or not decides the control: with them settingLine builds a list, without them a
 * switch that writes 1 or 0.
 */
interface Setting {
  readonly field: keyof DeviceFeatures;
  readonly label: string;
  readonly help: string;
  /** A switch has none. */
  readonly options?: readonly Option[];
}

const MOMENTS: readonly Option[] = [
  [0, "Capture (default)"],
  [1, "Ingress"],
  [2, "Egress"],
];

/**
 * The first item of each option is the number written to the unit; the order is that of the list
 * on screen, here 3, 1, 2, 0. "as const satisfies" checks the entries against Setting yet keeps
 * the exact field names in the type.
 */
export const TIMESTAMP_SETTINGS = [
  {
    field: "TimeInitSource",
    label: "Timestamp initialization",
    help: "Where the capture clock starts from when the device powers up.",
    options: [
      [3, "Do not initialize"],
      [1, "Initialize from RTC"],
      [2, "Initialize from GPS"],
      [0, "Initialize from System Time"],
    ],
  },
  {
    field: "WaitForSync",
    label: "Wait for sync",
    help: "Hold the capture until the timestamp source is synchronized.",
  },
  {
    field: "PortATimestampMoment",
    label: "Port A timestamp",
    help: "Point of the path where port A frames are stamped.",
    options: MOMENTS,
  },
  {
    field: "PortBTimestampMoment",
    label: "Port B timestamp",
    help: "Point of the path where port B frames are stamped.",
    options: MOMENTS,
  },
] as const satisfies readonly Setting[];

export const PPS_SETTINGS = [
  {
    field: "PPSOutput",
    label: "PPS port output",
    help: "Drive the pulse-per-second signal on the PPS connector.",
  },
  {
    field: "ForcePPSGeneration",
    label: "Force PPS generation",
    help: "Generate the PPS internally even without a GPS fix.",
  },
] as const satisfies readonly Setting[];

/**
 * Both branches return the same three parts, row, control and show, so the caller can disable and
 * refresh every line in one loop without knowing its kind.
 */
export function settingLine(
  { field, label, help, options }: Setting,
  change: (put: (into: DeviceFeatures) => void) => void,
) {
  // Nothing is changed here: change is handed a function that puts the number into whichever
  // features object it is later called with.
  const set = (value: number) =>
    change((into) => {
      into[field] = value;
    });
  if (!options) {
    const { row, input } = switchLine(label, help, false, (on) => set(on ? 1 : 0));
    const show = (told: DeviceFeatures) => {
      // Only 1 counts as on; any other number shows the switch off.
      input.checked = told[field] === 1;
    };
    return { row, control: input, show };
  }
  // A list gives its value as text, so "2" has to become 2 before it is written. It stands at 0
  // until show brings the unit's value.
  const list = select(options, 0, (value) => set(Number(value)));
  const show = (told: DeviceFeatures) => {
    list.value = String(told[field]);
  };
  return { row: frow(label, help, list), control: list, show };
}
