/** How fast a port runs, what a unit is called and known by: the same answer on every screen. */

import type { DeviceInfo } from "../../../core/shared/devices.ts";
import { type PortIndex, RJ45_BPS, RJ45_SPEED } from "../../../core/shared/ports.ts";
import type { Reading } from "../../../core/shared/reading.ts";
import { fixed } from "../locale.ts";

type Links = Partial<Pick<Reading, "rj45" | "speedMode">> | null | undefined;

/** Null when the port is down or nothing has said yet. */
export function portSpeed(reading: Links, p: PortIndex): string | null {
  const copper = reading?.rj45?.[p];
  if (copper) return RJ45_SPEED[copper.speed] ?? null;
  const mode = reading?.speedMode;
  if (!mode) return null; // only an SFP unit reports one, so nothing here reads as 10 Gb/s
  return mode[p] ? "1 Gb/s" : "10 Gb/s";
}

export function portDuplex(reading: Links, p: PortIndex): "FDX" | "HDX" | null {
  const copper = reading?.rj45?.[p];
  if (!copper || RJ45_SPEED[copper.speed] === undefined) return null;
  return copper.duplex === 0 ? "FDX" : "HDX";
}

/** The line rate in bytes a second that a counter is rated against; never unknown. */
export function portRateBps(reading: Links, p: PortIndex): number {
  const copper = RJ45_BPS[reading?.rj45?.[p]?.speed ?? -1];
  return copper ?? (reading?.speedMode?.[p] ? 125e6 : 1.25e9);
}

/** A rate in bits a second. */
export function bitsText(v: number): string {
  if (v >= 1e9) return `${fixed(v / 1e9, 1)} Gb/s`;
  if (v >= 1e6) return `${fixed(v / 1e6, 1)} Mb/s`;
  if (v >= 1e3) return `${fixed(v / 1e3, 1)} Kb/s`;
  return `${Math.round(v)} b/s`;
}

/** A plus model before its plain sibling, whose word it contains. */
const BADGES = ["Finch", "Heron+", "Heron", "Wren+", "Linnet"];

/** The one word a unit is badged with. */
export function shortModel(unit: Partial<Pick<DeviceInfo, "name">> | null | undefined): string {
  return BADGES.find((word) => unit?.name?.includes(word)) ?? "Wren";
}

type Named = Partial<Pick<DeviceInfo, "name" | "mac"> & { alias: string | null }>;

/** What a unit is called on screen: the user's own name for it first. */
export const unitName = (unit: Named): string => unit.alias || unit.mac || shortModel(unit);

/** Holds over another id, which a unit has each time it is plugged in. */
export const unitKey = ({ mac, id }: Pick<DeviceInfo, "id" | "mac">): string => mac ?? String(id);
