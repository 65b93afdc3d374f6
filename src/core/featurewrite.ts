/**
 * Changes a unit's feature block. The unit takes it as a whole only, and another program may have
 * changed other fields since it was read: so only the difference goes into a fresh read, and no other
 * program writes between that read and the write.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { insist, persist, wasRefused } from "../main/capture/refusals.ts";
import * as capture from "../main/capture.ts";
import { takeInTurn, unitLock } from "./basics/unitlock.ts";
import { cageSpeeds, droppedLink } from "./droppedlink.ts";
import { BOTH, type PortIndex } from "./shared/ports.ts";
import type { DeviceFeatures } from "./shared/unitrecords.ts";

interface HeldUnit {
  readonly handle: number;
  readonly mac: string | null;
}

const lock = unitLock("features");

/** For a unit that answers slowly. */
const TURN_MS = 10_000;

async function inTurn(mac: string | null, work: () => Promise<boolean>): Promise<boolean> {
  if (!(await takeInTurn(lock, mac, TURN_MS))) return false;
  try {
    return await work();
  } finally {
    lock.release(mac);
  }
}

export const writeFeatures = (
  unit: HeldUnit,
  wanted: DeviceFeatures,
  asRead: DeviceFeatures,
): Promise<boolean> =>
  inTurn(unit.mac, async () => {
    const found = insist(() => capture.featuresGet(unit.handle));
    if (!found) return false;
    const features = { ...found };
    for (const name of Object.keys(features) as (keyof DeviceFeatures)[]) {
      if (wanted[name] !== asRead[name]) features[name] = wanted[name];
    }
    const write = (block: DeviceFeatures) => insist(() => capture.featuresSet(unit.handle, block));
    const isRewired =
      features.InlineMode !== found.InlineMode || features.Loopback !== found.Loopback;
    if (!isRewired) return write(features);
    const rewire = () => write(features);
    return keepingSpeeds(unit, rewire, () => write(found));
  });

/** A unit whose ports are joined or parted puts both cages to 10 Gb/s: one at 1 Gb/s would lose its link. */
async function keepingSpeeds(
  unit: HeldUnit,
  rewire: () => boolean,
  undo: () => boolean,
): Promise<boolean> {
  const speeds = cageSpeeds(unit);
  if ((!speeds && wasRefused()) || !rewire()) return false;
  const slowDown = (port: PortIndex) =>
    persist(() => capture.setSpeedMode10G(unit.handle, port, true));
  const giveBack = () => Promise.all(BOTH.map((port) => !speeds?.[port] || slowDown(port)));
  if ((await giveBack()).every(Boolean)) return true;
  // Whoever is told of a refusal leaves a generator on, which may not send into a live link.
  undo();
  await giveBack();
  return false;
}

/** A first scan is over by then; the note of one that was killed stays. */
const SCANNED_MS = 10_000;
const AGAIN_MS = 100;

/** Has the unit keep its features and speeds, but not the speed that a scan has a port at for a moment. */
export async function saveFeatures({ handle, mac }: HeldUnit): Promise<boolean> {
  const end = performance.now() + SCANNED_MS;
  while (droppedLink.find(mac) && performance.now() < end) await sleep(AGAIN_MS);
  return inTurn(mac, async () => capture.featuresSave(handle));
}
