/**
 * Which units there are, and what each of them is. By that is decided, for as long as the unit is
 * attached, what it can do: so a refused question is asked again.
 */

import { setTimeout as wait } from "node:timers/promises";
import type { CapabilityEntry } from "../../core/shared/devices.ts";
import type { PerPort } from "../../core/shared/ports.ts";
import { macText, versionText } from "./convert.ts";
import { timeouts } from "./functions.ts";
import { api, fnNames } from "./library.ts";
import { blank, recordAt } from "./records.ts";
import { insist } from "./refusals.ts";

export interface ModelName {
  model: string;
  /** The hardware revision. */
  variant: string | null;
}

export interface Versions {
  driver: string;
  firmware: string;
  /** 0 on a unit without a bitstream. */
  fpga: number;
}

/** The units in the library's order. An id is also the unit's handle; 0 is one. */
export function deviceIds(): number[] {
  const calls = api();
  const list = calls?.getList();
  if (!calls || !list) {
    return [];
  }
  const ids: number[] = [];
  const { dev, count } = recordAt("KelvaneApiDeviceList", list);
  for (let next = dev; next && ids.length < count; ) {
    const node = recordAt("KelvaneApiDeviceNode", next);
    ids.push(Number(node.handle));
    next = node.next;
  }
  calls.freeList(list);
  return ids;
}

const WALKS = 10;
const WALK_PAUSE_MS = 250;

/**
 * Finds a unit by its MAC. Walks the list several times: for a moment after the initialisation
 * it reads empty or full by chance.
 */
export async function handleForMac(mac: string): Promise<number | null> {
  if (mac === "" || !api()) {
    return null;
  }
  for (let walk = 0; walk < WALKS; walk += 1) {
    const before = timeouts.ms;
    const id = handleForMacSync(mac);
    // Each walk asks a unit that hangs, and all others wait meanwhile.
    if (id !== null || timeouts.ms > before) {
      return id;
    }
    await wait(WALK_PAUSE_MS);
  }
  return null;
}

export function handleForMacSync(mac: string): number | null {
  const wanted = mac.toLowerCase();
  const likely = toldBy.get(wanted);
  // The others may hang.
  const ids = deviceIds().sort((a, b) => Number(b === likely) - Number(a === likely));
  return ids.find((id) => macOf(id) === wanted) ?? null;
}

/** Which unit told each MAC last. */
const toldBy = new Map<string, number>();

/** The capability mask; 0 when the unit cannot be asked. The call has no code that tells a refusal. */
export function capabilities(id: number): bigint {
  try {
    const ask = () => BigInt(api()?.capabilities(id) ?? 0);
    return insist(ask, (mask) => mask === 0n);
  } catch {
    return 0n;
  }
}

/** The family byte itself: a board newer than the library still tells it. */
export function familyOf(id: number): number | null {
  const family: [number] = [0];
  return insist(() => api()?.getFamily(id, family)) === 0 ? family[0] : null;
}

export function macOf(id: number): string | null {
  const bytes = Buffer.alloc(6);
  if (insist(() => api()?.getMac(id, bytes)) !== 0) return null;
  const mac = macText(bytes);
  toldBy.set(mac, id);
  return mac;
}

export function deviceType(id: number): number | null {
  const type: [number] = [0];
  return insist(() => api()?.deviceType(id, type)) === 0 ? type[0] : null;
}

/** The product name of a device type, without fitted options. */
export function modelOf(type: number): ModelName | null {
  const name = blank<"KelvaneApiDeviceModel">();
  if (!api() || fnNames?.modelName(type, name) !== 0) {
    return null;
  }
  return { model: name.model, variant: name.variant || null };
}

const MAX_OPTIONS = 128;

/** The library's own names of the capability bits. */
export function optionLegend(): CapabilityEntry[] | null {
  const legend: CapabilityEntry[] = [];
  const option = blank<"KelvaneApiDeviceOptionInfo">();
  const ask = api() && fnNames?.optionInfo;
  while (legend.length < MAX_OPTIONS && ask?.(legend.length, option) === 0) {
    const { key, label, description } = option;
    legend.push({ bit: Number(option.option), key, label, description });
  }
  return legend.length > 0 ? legend : null;
}

/** The library's own version. */
export function apiVersion(): string | null {
  try {
    const version = api()?.apiVersion();
    return version ? versionText(version) : null;
  } catch {
    return null;
  }
}

export function versions(id: number): Versions | null {
  const all = blank<"KelvaneApiVersions">();
  if (insist(() => api()?.getVersions(id, all)) !== 0) {
    return null;
  }
  return {
    driver: versionText(all.driver),
    firmware: versionText(all.swFirmware),
    fpga: all.hwFirmware.v,
  };
}

export function extraInfo(id: number): { usbMode: number } | null {
  const info = blank<"KelvaneAPIDeviceExtraInfo">();
  return insist(() => api()?.getExtraInfo(id, info)) === 0 ? { usbMode: info.usb_mode } : null;
}

/** What the running firmware takes the board for. */
export function identifier(id: number): number | null {
  const value: [number] = [0];
  return insist(() => api()?.identifier(id, value)) === 0 ? value[0] : null;
}

/** The identity stored in the board, which holds from its next boot. */
export function typeRecordGet(id: number): number | null {
  const value: [number] = [0];
  return insist(() => api()?.typeRecordGet(id, value)) === 0 ? value[0] : null;
}

export function typeRecordSet(id: number, value: number): boolean {
  return api()?.typeRecordSet(id, value & 0xffff) === 0;
}

/**
 * The unit's own index of port A and of port B, which it stamps on frames. Units that cannot tell have
 * them in this order.
 */
export function portMap(id: number): PerPort<number> {
  const map = Buffer.alloc(2);
  const isTold = insist(() => api()?.portMap(id, map)) === 0;
  return isTold ? [map.readUInt8(0), map.readUInt8(1)] : [0, 1];
}

export function restartDevice(id: number): boolean {
  return api()?.restartDevice(id) === 0;
}
