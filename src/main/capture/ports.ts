/** The two ports: their links, what they advertise, their transceivers. Port 0 is A, 1 is B. */

import type { PerPort } from "../../core/shared/ports.ts";
import type { CopperLink } from "../../core/shared/reading.ts";
import type { EeeStatus, PortSpeed, PortsLinkStatus } from "../../core/shared/unitrecords.ts";
import { flag } from "./convert.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";
import { insist } from "./refusals.ts";

export interface Rj45Port extends CopperLink {
  /** 0 inline, 1 SPAN. */
  mode: number;
}

export interface SfpPort {
  /** A module sits in the cage. */
  present: boolean;
  /** 0 inline, 1 SPAN. */
  mode: number;
  /** `linkUp` means something only when this is set. */
  linkValid: boolean;
  linkUp: boolean;
  nominalRate: number;
}

/** Each part is null where the unit has no such ports. */
export interface LinkStatus extends PortsLinkStatus {
  rj45: PerPort<Rj45Port> | null;
  sfp: PerPort<SfpPort> | null;
}

export function linkStatus(id: number): LinkStatus | null {
  const status = blank<"KelvaneApiLinkStatus">();
  if (api()?.linkStatus(id, status) !== 0) {
    return null;
  }
  const { RJ45PortsStatus: rj45, SFPPortsStatus: sfp, PHYRegisters: phy } = status;
  return {
    rj45: rj45.valid ? rj45.portsStatus : null,
    phy: phy.valid ? phy.phyRegisters : null,
    sfp: sfp.valid ? [sfpPort(sfp.ports[0]), sfpPort(sfp.ports[1])] : null,
  };
}

function sfpPort(port: RecordOf<"KelvaneApiSFPPortStatus">): SfpPort {
  const { modulePresent: present, mode, linkValid, linkUp, NominalRate: nominalRate } = port;
  return { present, mode, linkValid, linkUp, nominalRate };
}

export function portsSpeed(id: number): PerPort<PortSpeed> | null {
  const speeds = blank<"KelvaneAPIDevicePortsSpeed">();
  return api()?.portsSpeedGet(id, speeds) === 0 ? speeds.PortsSpeed : null;
}

export function setPortsSpeed(id: number, speeds: PerPort<PortSpeed>): boolean {
  return api()?.portsSpeedSet(id, { PortsSpeed: speeds }) === 0;
}

/** Energy-efficient Ethernet and the wiring the PHY resolved; each field 0 no, 1 yes, 2 unknown. */
export function eeeStatus(id: number, port: number): EeeStatus | null {
  const status = blank<"KelvaneApiEeeStatus">();
  return api()?.eeeStatus(id, port, status) === 0 ? status : null;
}

/** Takes the 802.3az advertisement word: 0x2 is 100BASE-TX, 0x4 is 1000BASE-T. */
export function setEeeAdvertise(id: number, port: number, advertisement: number): boolean {
  return api()?.eeeAdvertise(id, port, advertisement >>> 0) === 0;
}

/** Whether a 10 Gb/s cage runs at 1 Gb/s. */
export function speedMode10G(id: number, port: number): boolean | null {
  const mode1g: [number] = [0];
  const isTold = insist(() => api()?.speed10GGet(id, port >>> 0, mode1g)) === 0;
  return isTold ? mode1g[0] !== 0 : null;
}

export function setSpeedMode10G(id: number, port: number, oneGigabit: boolean): boolean {
  return api()?.speed10GSet(id, port >>> 0, flag(oneGigabit)) === 0;
}

/** The same for both cages at once. */
export function speedMode10GAll(id: number): boolean | null {
  const mode1g: [number] = [0];
  return api()?.speed10GGetAll?.(id, mode1g) === 0 ? mode1g[0] !== 0 : null;
}

export function setSpeedMode10GAll(id: number, oneGigabit: boolean): boolean {
  return api()?.speed10GSetAll?.(id, flag(oneGigabit)) === 0;
}

/** Reads or writes one register of a port's transceiver. */
export function gtDrp(
  id: number,
  port: number,
  address: number,
  write: boolean,
  data: number,
): { data: number; timeout: boolean } | null {
  const transaction = {
    port: port >>> 0,
    address: address >>> 0,
    write: flag(write),
    dataIn: data & 0xffff,
    dataOut: 0,
    timeout: 0,
  };
  if (api()?.gtDrp(id, transaction) !== 0) {
    return null;
  }
  return { data: transaction.dataOut, timeout: transaction.timeout !== 0 };
}

/** Two configuration words of the MAC for each port of the single-pair board. */
export function rgmiiStatus(id: number): number[] | null {
  const words = [0, 0, 0, 0];
  return api()?.rgmiiStatus?.(id, words) === 0 ? words : null;
}

/** Holds the tuning of a port's RGMII (2 is both ports) or releases it. */
export function setRgmiiTuning(id: number, port: number, flags: number, enforce: boolean): boolean {
  return api()?.rgmiiTuning?.(id, port >>> 0, flags >>> 0, flag(enforce)) === 0;
}

/**
 * Powers a port's PHY. Two single-pair ports share the pair: one left on keeps the other from
 * linking.
 */
export function setPortPower(id: number, port: number, powered: boolean): boolean {
  return api()?.setPortPower(id, port >>> 0, flag(powered)) === 0;
}
