import type { PerPort } from "../../core/shared/ports.ts";
import type { LinkReading } from "../../core/shared/reading.ts";
import { ENABLES } from "../../core/shared/scanregisters.ts";
import { insist } from "../capture/refusals.ts";
import type { CounterBank } from "../capture.ts";
import type { Device } from "./device.ts";
import { forgetTable } from "./loadedtable.ts";

export type { CounterBank };

export const REG = {
  FPGA_VERSION: 0x0002,
  /** From the most significant end: PCS status, port 2 link, port 1 link. */
  LINK_STATUS: 0x011d,
  /** One bit per function; see `featureMask`. */
  FEATURES: ENABLES,
  /** One bit per port: 1 = 1000BASE-X. */
  SPEED_MODE: 0x0121,
  /** The detector blocks, 0x80 bytes per port. */
  MICROBURST: 0x9000,
} as const;

/** Highest speed code of a live copper link; above it the speed is unknown or the link down. */
const LIVE_SPEED_MAX = 3;

const EEPROM_COMMAND = [0xf5, 0x5a] as const;
const EEPROM_SIZE = 256;
const EEPROM_PAGE = 32;
/** The unit's type record: what the unit is, which some families cannot find out otherwise. */
const EEPROM_TYPE_RECORD = 0x7c;
/** From here on the EEPROM is write-protected: it acknowledges writes and discards them. */
const EEPROM_PROTECTED = 0x80;

export function versions(device: Device) {
  return device.ctrl.versionsOf(device.id);
}

export function mac(device: Device): string | null {
  return device.ctrl.mac(device.id);
}

/** 1 full speed, 2 high speed, 3 SuperSpeed, 0 unknown. */
export function usbMode(device: Device): number {
  return device.ctrl.extraInfo(device.id)?.usbMode ?? 0;
}

export function links(device: Device): LinkReading | null {
  const status = device.ctrl.linkStatusOf(device.id);
  if (status?.rj45) {
    const [a, b] = status.rj45;
    return {
      raw: 0,
      a: a.speed <= LIVE_SPEED_MAX,
      b: b.speed <= LIVE_SPEED_MAX,
      rj45: [
        { speed: a.speed, duplex: a.duplex },
        { speed: b.speed, duplex: b.duplex },
      ],
    };
  }
  if (status?.sfp?.[0].linkValid) {
    const [a, b] = status.sfp;
    return { raw: 0, a: a.linkUp, b: b.linkValid && b.linkUp };
  }
  return null;
}

/** Per port true where it runs its 1 Gb/s PCS, false for the 10 Gb/s one. */
export function speedMode(device: Device): PerPort<boolean> | null {
  const a = device.ctrl.speed10GGet(device.id, 0);
  const b = device.ctrl.speed10GGet(device.id, 1);
  return a === null || b === null ? null : [a, b];
}

export function setSpeedMode(device: Device, port: number, oneGig: boolean): boolean {
  return insist(() => device.ctrl.speed10GSet(device.id, port, oneGig));
}

/** The hardware's counts and the driver's, of one moment. */
export function counters(device: Device): CounterBank | null {
  return device.ctrl.counters(device.id);
}

export function eepromRead(device: Device, offset: number, len: number): Uint8Array | null {
  return device.ctrl.tunnelRead(device.id, eepromPreamble(offset), len);
}

/** Refuses what would run past the end: it would wrap onto the settings at the start. */
export function eepromWrite(device: Device, offset: number, bytes: Uint8Array): boolean {
  const fits = offset >= 0 && bytes.length > 0 && offset + bytes.length <= EEPROM_SIZE;
  return fits && device.ctrl.tunnelWrite(device.id, eepromPreamble(offset), bytes);
}

/** Clears the whole writable half, the type record included. */
export function eepromErase(device: Device): boolean {
  return blankUpTo(device, EEPROM_PROTECTED);
}

/** Clears the persisted configuration and keeps the type record. */
export function eepromEraseConfig(device: Device): boolean {
  return blankUpTo(device, EEPROM_TYPE_RECORD);
}

function blankUpTo(device: Device, end: number): boolean {
  for (let offset = 0; offset < end; offset += EEPROM_PAGE) {
    const blank = new Uint8Array(Math.min(EEPROM_PAGE, end - offset)).fill(0xff);
    if (!eepromWrite(device, offset, blank)) return false;
  }
  return true;
}

function eepromPreamble(offset: number): Uint8Array {
  return Uint8Array.of(...EEPROM_COMMAND, offset & 0xff, 0, 0, 0);
}

export function fpgaPeek(device: Device, addr: number, len = 1): number[] | null {
  const bytes = device.ctrl.fpgaRead(device.id, addr, len);
  return bytes && [...bytes];
}

export function fpgaPoke(device: Device, addr: number, bytes: ArrayLike<number>): boolean {
  return device.ctrl.fpgaWrite(device.id, addr, Uint8Array.from(bytes));
}

/**
 * Raises and lowers function bits of the FPGA. Others share the register, so their bits survive and
 * nothing is written when nothing changes. A bit in both masks ends up raised.
 */
export function featureMask(device: Device, set: number, clear = 0): boolean {
  const current = fpgaPeek(device, REG.FEATURES)?.[0];
  if (current === undefined) return false;
  const wanted = ((current & ~clear) | set) & 0xff;
  return wanted === current || fpgaPoke(device, REG.FEATURES, [wanted]);
}

/** One transaction on the registers of a port's transceiver. */
export function drp(device: Device, port: number, addr: number, write = false, di = 0) {
  return insist(() => device.ctrl.gtDrpApi(device.id, port, addr, write, di));
}

/** The die temperature and the supply rails, with their extremes since `xadcClear`. */
export function xadc(device: Device) {
  return device.ctrl.powerMonitorApi(device.id);
}

export function xadcClear(device: Device): boolean {
  return device.ctrl.powerClearApi(device.id);
}

export function injectMarker(device: Device, seq: number): boolean {
  return device.ctrl.injectMarker(device.id, seq);
}

/** A restarted unit has lost its generator table. */
export function restart(device: Device): boolean {
  forgetTable(device);
  return device.ctrl.reset(device.id);
}
