/**
 * What a scan of the Link Scope changes in a unit for a while. It is done, and undone, here: the window
 * that asks for it may be gone by then.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { inOrder } from "../../core/basics/inorder.ts";
import { unitLock } from "../../core/basics/unitlock.ts";
import { droppedLink } from "../../core/droppedlink.ts";
import * as memcapture from "../../core/memcapture.ts";
import { FPGA_SECTIONS } from "../../core/shared/bitstreams.ts";
import type { Done } from "../../core/shared/bridge.ts";
import { PMA_RSV2, SAMPLER_POWER } from "../../core/shared/scanregisters.ts";
import { wording } from "../../core/shared/wording.ts";
import * as device from "../device/index.ts";
import { type UnitEntry, units } from "./entry.ts";
import { linkDropped } from "./links.ts";

/** Before the sections, eyes come through a memory capture of the scan's own. */
const needsCapture = ({ info }: UnitEntry) => (info.fpga ?? 0) < FPGA_SECTIONS;

const CAPTURED = wording(
  "the first scan since the unit started drops the port's link - stop the capture that is running first",
);

function setSamplerPower({ device: unit }: UnitEntry, port: number, on: boolean): boolean {
  const found = device.drp(unit, port, PMA_RSV2);
  if (!found || found.timeout) return false;
  const word = on ? found.data | SAMPLER_POWER : found.data & ~SAMPLER_POWER;
  return device.drp(unit, port, PMA_RSV2, true, word)?.timeout === false;
}

const OTHER_SPEED_MS = 2500;
const TRIES = 3;
const AGAIN_MS = 1000;

const ordered = inOrder<UnitEntry>();

/**
 * Runs the port at 1 Gb/s for a moment, which resets its transceiver and drops its link. One port after
 * the other: a page that was loaded anew may ask for the second while the first is still down.
 */
export function powerSampler(entry: UnitEntry, port: number): Promise<Done> {
  return ordered(entry, () => dropLink(entry, port));
}

async function dropLink(entry: UnitEntry, port: number): Promise<Done> {
  const { device: unit, info } = entry;
  let noted = false;
  let left = false;
  const isFree = await memcapture.unlessCaptured(entry, needsCapture(entry), () => {
    noted = droppedLink.leave(info.mac, { port });
    entry.ringAligned = false;
    left = setSamplerPower(entry, port, true) && device.setSpeedMode(unit, port, true);
  });
  if (!isFree) return { error: CAPTURED };
  if (left) await sleep(OTHER_SPEED_MS);

  // A link left at the wrong speed would stay down.
  let isBack = false;
  for (let tries = 0; tries < TRIES && !isBack; tries++) {
    if (tries > 0) await sleep(AGAIN_MS);
    // Somebody chose the port's speed meanwhile, or the unit was found anew and has it back.
    const isOver = noted && !droppedLink.find(info.mac);
    if (isOver || units.get(info.id) !== entry) return { ok: true };
    isBack = device.setSpeedMode(unit, port, false);
  }
  if (isBack) {
    droppedLink.remove(info.mac);
    // The scan goes on with the next reading that finds it up.
    linkDropped(entry, port);
  }
  if (isBack && left) return { ok: true };
  // Else the next scan would take the power for on, and see nothing but errors.
  setSamplerPower(entry, port, false);
  const stays = wording("the device did not take its speed back - set it on the Ports page");
  return { error: isBack ? wording("the device refused the speed change") : stays };
}

/**
 * Empties the capture ring, which a link that dropped leaves unaligned: sweeps then bring nothing. A
 * host that has just started does not know whether one did.
 */
export async function alignRing(entry: UnitEntry): Promise<Done<{ emptied: boolean }>> {
  if (entry.ringAligned) return { ok: true, emptied: false };
  let emptied = false;
  const isFree = await memcapture.unlessCaptured(entry, needsCapture(entry), () => {
    emptied = memcapture.ringFlush(entry);
  });
  if (!isFree && entry.ringAligned === false) return { error: CAPTURED };
  if (emptied) entry.ringAligned = true;
  return { ok: true, emptied };
}

/** For a unit that this program does not scan any more. */
export function endEyeScan(entry: UnitEntry): void {
  const { device: unit, info } = entry;
  const dropped = droppedLink.find(info.mac);
  if (dropped && device.setSpeedMode(unit, dropped.port, false)) {
    droppedLink.remove(info.mac);
    entry.ringAligned = false;
    console.log(
      `[device ${info.id} was left with port ${"AB"[dropped.port]} at 1 Gb/s - set back]`,
    );
  }
  const { silenced, held } = releaseReceivers(entry);
  if (silenced) {
    console.log(`[device ${info.id} was left with its capture branches silenced - cleared]`);
    // The scan's own capture would read as one that somebody left running.
    memcapture.ddHandleOf(entry).then(
      () => memcapture.stopLeftover(entry),
      () => {},
    );
  }
  if (held) console.log(`[device ${info.id} was left with its equalisers held - released]`);
}

/**
 * Held while a scan of this program holds the receivers' equalisers: let go by another one, which
 * finds the unit meanwhile, they would spoil the eye without a word.
 */
const equaliserLock = unitLock("equalisers");

/** False also when another program's scan holds them, since it lets them go at its own time. */
export function holdEqualisers({ device: unit, info: { mac } }: UnitEntry): boolean {
  if (!equaliserLock.take(mac)) return false;
  const held = device.holdEqualisers(unit);
  if (!held) equaliserLock.release(mac);
  return held;
}

export function releaseEqualisers({ device: unit, info: { mac } }: UnitEntry): boolean {
  const released = !equaliserLock.heldElsewhere(mac) && device.releaseEqualisers(unit);
  equaliserLock.release(mac);
  return released;
}

/** The unit has gone, and its equalisers adapt again. */
export const forgetEqualisers = ({ info }: UnitEntry) => equaliserLock.release(info.mac);

/** A scan of an older bitstream silences the capture, which is its own, while it sweeps. */
export function releaseReceivers(entry: UnitEntry): { silenced: boolean; held: boolean } {
  return {
    silenced: !memcapture.heldElsewhere(entry.info.mac) && device.unsilence(entry.device),
    held: releaseEqualisers(entry),
  };
}
