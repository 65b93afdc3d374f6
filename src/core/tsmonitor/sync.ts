/** What a unit's timestamps follow, as its registers tell it. */

import { insist } from "../../main/capture/refusals.ts";
import * as device from "../../main/device/index.ts";
import { CAPABILITY } from "../shared/capability.ts";
import type { SyncSource, SyncState } from "../shared/unitrecords.ts";
import { wording } from "../shared/wording.ts";

/** The sync sources that can be forced, by the value of their register. */
export const OVERRIDES = ["auto", "host", "gps", "ext", "none"] as const;

/** Sync source forced by hand, bits 2 to 0. */
export const REG_SYNC_OVR = 0x0185;

/** From this bitstream on the sync source can be forced. */
const OVERRIDE_FPGA = 486;

const REG_SETUP0 = 0x0100;
const NTP_MODE = 0x08;

const REG_TIMING_STATUS = 0x0118;

/** The bits of the timing status. Each PPS has two: it is there when either is set. */
export const STATUS = {
  gpsPps: 0x01,
  extPps: 0x02,
  locked: 0x04,
  takeover: 0x08,
  gpsSeen: 0x11,
  extSeen: 0x22,
} as const;

/** A unit whose timing can be read. */
export interface TimedUnit {
  readonly device: device.Device;
  readonly info: { readonly fpga: number | null; readonly opts: number };
}

/** Each unit's registers as they were last found. */
const found = new WeakMap<device.Device, Map<number, number>>();

/** A unit that gives no answer for a moment has not changed what its timestamps follow. */
function byteAt({ device: unit }: TimedUnit, address: number): number {
  const registers = found.get(unit) ?? new Map<number, number>();
  found.set(unit, registers);
  const value = insist(() => device.fpgaPeek(unit, address))?.[0] ?? registers.get(address) ?? 0;
  registers.set(address, value);
  return value;
}

export const readStatus = (unit: TimedUnit): number => byteAt(unit, REG_TIMING_STATUS);
export const readNtpMode = (unit: TimedUnit): boolean =>
  (byteAt(unit, REG_SETUP0) & NTP_MODE) !== 0;
export const readOverride = (unit: TimedUnit): number =>
  canForce(unit) ? byteAt(unit, REG_SYNC_OVR) & 0x07 : 0;

export const canForce = ({ info }: TimedUnit): boolean => (info.fpga ?? 0) >= OVERRIDE_FPGA;

/** The board's oscillator can drive the timestamps. */
export const hasTimingBoard = ({ info }: TimedUnit): boolean => (info.opts & CAPABILITY.gps) !== 0;

export function syncState(unit: TimedUnit): SyncState {
  const status = readStatus(unit);
  const ntpMode = readNtpMode(unit);
  const forced = readOverride(unit);
  return {
    supported: canForce(unit),
    mode: OVERRIDES[forced] ?? OVERRIDES[0],
    source: syncSource(status, ntpMode, hasTimingBoard(unit), forced),
  };
}

/** What the timestamps follow, by the timing status register and the forced source. */
export function syncSource(
  status: number,
  ntpMode: boolean,
  timingBoard: boolean,
  override = 0,
): SyncSource {
  if (override === 1) {
    return { key: "host", label: wording("host tick (USB sync)"), forced: true };
  }
  const forced = override > 1 && override < OVERRIDES.length;
  if (ntpMode && !forced && !(status & STATUS.takeover)) {
    return { key: "host", label: wording("host tick (USB sync, NTP mode)") };
  }
  if (!timingBoard) {
    return { key: "none", label: wording("free-running (no timing board)") };
  }
  const source = followed(status, override);
  return forced ? { ...source, forced } : source;
}

function followed(status: number, override: number): SyncSource {
  if (status & STATUS.extPps) return { key: "ext", label: wording("external PPS") };
  if (status & STATUS.gpsPps) return { key: "gps", label: wording("GPS PPS") };
  const alone = override === 4;
  return {
    key: "none",
    label: wording(alone ? "oscillator alone" : "oscillator holdover (no PPS)"),
  };
}
