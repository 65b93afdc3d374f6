/** Firmware updates, boards that wait in their boot loader, and erasing a flash. */

import type { RecoveryState } from "../../core/shared/devices.ts";
import { RESULT } from "../../core/shared/results.ts";
import type { UpdateProgress } from "../../core/shared/unitrecords.ts";
import { api, onWorker } from "./library.ts";
import { writeGoesOn, writeProgress } from "./writeprogress.ts";

export type Flash = "fx3" | "fpga";

const CONTAINER = 0;
const SW_IMAGE = 1;

/**
 * Starts writing an image to the unit's flash for good; the library goes on by itself. `kind` is
 * 0 a container of both firmwares, 1 a raw SW firmware image, 2 a raw HW firmware image.
 */
export function firmwareUpdateStart(id: number, file: string, kind = SW_IMAGE): boolean {
  const started = orderUpdate(id, file, kind);
  if (started) writeGoesOn(id, 0);
  return started;
}

function orderUpdate(id: number, file: string, kind: number): boolean {
  try {
    return api()?.fwUpdateStartEx(id, file, kind) === 0;
  } catch {
    // The older call takes containers alone: a raw image must never reach it.
    return kind === CONTAINER && api()?.fwUpdateStart(id, file) === 0;
  }
}

export function firmwareUpdateProgress(id: number): UpdateProgress | null {
  const calls = api();
  return calls ? writeProgress(id, calls.fwUpdateProgress) : null;
}

/**
 * Whether a board with a blank or damaged boot flash waits in its USB boot loader, where no unit
 * is listed; "nodriver" when the boot loader's own driver is missing.
 */
export function recoveryPresent(): RecoveryState {
  try {
    const state = api()?.recoveryPresent();
    return state === 2 ? "nodriver" : state === 1;
  } catch {
    return false;
  }
}

/** Boots an image into such a board's RAM and answers the library's code. */
export function recoveryBoot(image: string): number {
  try {
    return api()?.recoveryBoot(image) ?? RESULT.NOT_IMPLEMENTED;
  } catch {
    return RESULT.FAILED;
  }
}

const FLASHES = new Map<string, number>([
  ["fx3", 1],
  ["fpga", 2],
]);

/** Erases the whole boot flash or the whole bitstream flash, which takes up to two minutes. */
export async function flashErase(id: number, flash: Flash): Promise<boolean> {
  const kind = FLASHES.get(flash);
  return kind !== undefined && (await onWorker(api()?.flashErase, id, kind)) === 0;
}
