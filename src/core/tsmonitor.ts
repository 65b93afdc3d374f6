/** The stability of a unit's timestamps: what they follow, and the monitor that measures them. */

import * as device from "../main/device/index.ts";
import type { SyncSource } from "./shared/unitrecords.ts";

/** The sync sources that can be forced, by the value of their register. */
export const OVERRIDES = ["auto", "host", "gps", "ext", "none"] as const;

/** Sync source forced by hand, bits 2 to 0. */
export const REG_SYNC_OVR = 0x0185;

/** From this bitstream on the sync source can be forced. */
export const OVERRIDE_FPGA = 486;

export interface MonitorConfig {
  rate?: number;
  ports?: "both" | "a" | "b";
  holdTakeover?: boolean;
  window?: number;
  capture?: boolean;
}

export interface StabilitySnapshot {
  running: boolean;
  error: string | null;
}

/** What a unit must have for its sync source to be read. */
interface TimedUnit {
  device: device.Device;
  info: { fpga: number | null };
}

export function readOverride(unit: TimedUnit): number {
  if ((unit.info.fpga ?? 0) < OVERRIDE_FPGA) {
    return 0;
  }
  return (device.fpgaPeek(unit.device, REG_SYNC_OVR)?.[0] ?? 0) & 0x07;
}

/** What the timestamps follow, by the timing status register and the forced source. */
export function syncSource(
  status: number,
  ntpMode: boolean,
  timingBoard: boolean,
  forced: number,
): SyncSource {
  const source = followed(status, ntpMode && forced === 0, timingBoard, forced);
  return forced >= 1 && forced <= 4 ? { ...source, forced: true } : source;
}

function followed(status: number, ntp: boolean, timingBoard: boolean, forced: number): SyncSource {
  if (forced === 1) {
    return { key: "host", label: "host tick (USB sync)" };
  }
  if (ntp && !(status & 0x08)) {
    return { key: "host", label: "host tick (USB sync, NTP mode)" };
  }
  if (!timingBoard) {
    return { key: "none", label: "free-running (no timing board)" };
  }
  if (status & 0x02) {
    return { key: "ext", label: "external PPS" };
  }
  if (status & 0x01) {
    return { key: "gps", label: "GPS PPS" };
  }
  return {
    key: "none",
    label: forced === 4 ? "oscillator alone" : "oscillator holdover (no PPS)",
  };
}

/** The stability monitor of one unit. It cannot measure yet, and says so when started. */
export class TsMonitor<Unit extends object> {
  running = false;
  error: string | null = null;

  constructor(
    readonly unit: Unit,
    /** The unit whose generator sends the traffic, or null when it comes from elsewhere. */
    readonly gen: Unit | null,
    readonly config: MonitorConfig,
  ) {}

  async start(): Promise<void> {
    throw new Error("the timestamp monitor is not available in this version");
  }

  async stop(): Promise<void> {
    this.running = false;
  }

  step(): void {}

  hold(_ms: number): void {}

  reset(): void {}

  snapshot(_bins?: number, _tieSpan?: number): StabilitySnapshot {
    return { running: this.running, error: this.error };
  }
}
