/** What a unit does with the traffic it copies: its feature block, its modes, raw capture. */

import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import { flag } from "./convert.ts";
import { api } from "./library.ts";
import { blank } from "./records.ts";

export interface TrafficMode {
  /** 0 capture, 1 analysis, 2 generator. */
  mode: number;
  /** The function enables. */
  mask: number;
}

export function featuresGet(id: number): DeviceFeatures | null {
  const features = blank<"KelvaneAPIDeviceFeatures">();
  return api()?.getFeatures(id, features) === 0 ? features : null;
}

export function featuresSet(id: number, features: DeviceFeatures): boolean {
  return api()?.setFeatures(id, features) === 0;
}

/** Keeps the current features for the unit's next boot. */
export function featuresSave(id: number): boolean {
  return api()?.saveFeatures(id) === 0;
}

/** What the unit applies at its next boot; null on a firmware that cannot say. */
export function savedFeaturesGet(id: number): DeviceFeatures | null {
  const features = blank<"KelvaneAPIDeviceFeatures">();
  return api()?.getSavedFeatures(id, features) === 0 ? features : null;
}

/**
 * Sets and clears function enables through the library, which on newer firmware turns the change
 * into one of the traffic mode.
 */
export function featureMask(id: number, set: number, clear: number): boolean {
  const calls = api();
  const current: [number] = [0];
  if (calls?.featureGet(id, current) !== 0) {
    return false;
  }
  const wanted = ((current[0] & ~clear) | set) & 0xff;
  return wanted === current[0] || calls.featureSelect(id, wanted) === 0;
}

export function trafficMode(id: number): TrafficMode | null {
  const mode: [number] = [0];
  const mask: [number] = [0];
  return api()?.trafficModeGet?.(id, mode, mask) === 0 ? { mode: mode[0], mask: mask[0] } : null;
}

export function setTrafficMode(id: number, mode: number, engines: number): boolean {
  return api()?.trafficModeSet?.(id, mode | 0, engines >>> 0) === 0;
}

/** Rewrites the masked bits of the board's line path, until the next boot. */
export function setBoardSetup(id: number, value: number, mask: number): boolean {
  return api()?.boardSetup?.(id, value >>> 0, mask >>> 0) === 0;
}

/** Raw capture: every frame as it arrived, with preamble and FCS, in all captures of the unit. */
export function rawFrameSet(id: number, on: boolean): boolean {
  return api()?.setRaw(id, flag(on)) === 0;
}

export function rawFrameGet(id: number): boolean | null {
  const enabled: [number] = [0];
  return api()?.getRaw(id, enabled) === 0 ? enabled[0] === 1 : null;
}
