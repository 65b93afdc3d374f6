/**
 * Changes a unit's feature block. The unit takes it as a whole only, and another program may have
 * changed other fields since it was read: so only the difference goes into a fresh read, and no other
 * program writes between that read and the write.
 */

import * as capture from "../main/capture.ts";
import { takeInTurn, unitLock } from "./basics/unitlock.ts";
import type { DeviceFeatures } from "./shared/unitrecords.ts";

const lock = unitLock("features");

/** For a unit that answers slowly. */
const TURN_MS = 10_000;

export async function writeFeatures(
  { handle, mac }: { readonly handle: number; readonly mac: string | null },
  wanted: DeviceFeatures,
  asRead: DeviceFeatures,
): Promise<boolean> {
  if (!(await takeInTurn(lock, mac, TURN_MS))) return false;
  try {
    const features = capture.featuresGet(handle);
    if (!features) return false;
    for (const name of Object.keys(features) as (keyof DeviceFeatures)[]) {
      if (wanted[name] !== asRead[name]) features[name] = wanted[name];
    }
    return capture.featuresSet(handle, features);
  } finally {
    lock.release(mac);
  }
}
