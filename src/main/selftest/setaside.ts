/**
 * Settings that mute, cut, filter or pace traffic would read as faults of the unit. A run sets them
 * aside before its first test and gives them back at its end.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { has } from "../../core/caps.ts";
import { ddHandleOf } from "../../core/memcapture.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { BOTH, type PortIndex } from "../../core/shared/ports.ts";
import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import { wording } from "../../core/shared/wording.ts";
import { CUT_REGISTERS, cutNotes, hwAble } from "../../core/tunnel/cut.ts";
import { persist, wasRefused } from "../capture/refusals.ts";
import * as device from "../device/index.ts";
import { settledCounters } from "./counters.ts";
import type { SelfTest } from "./engine.ts";
import { forgetAside, noteAside } from "./leftaside.ts";
import {
  CAGE_SPEEDS,
  type Changed,
  ENDPOINTS,
  FEATURES,
  OFFERED,
  SETTINGS,
  type Setting,
  type SetUnit,
} from "./settings.ts";

/** Never throws: the tests find out what a setting that stayed comes to. */
export async function neutralise(test: SelfTest): Promise<void> {
  const handle = await ddHandleOf(test.entry);
  if (handle === null) {
    test.log("no capture handle - nothing to set aside");
    return;
  }
  endEyeScan(test);
  const { mac, tenG } = test.entry.info;
  for (const setting of SETTINGS) {
    if (setting.onlyTenG && !tenG) continue;
    await tried(test, setting.trouble, () => setAside(test, { handle, mac }, setting));
  }
  for (const line of test.cleared) test.log(`set aside for the run: ${line}`);
}

async function tried(test: SelfTest, trouble: string, work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (failure) {
    test.warn(`${trouble}: ${messageOf(failure)}`);
  }
}

const REFUSED = wording("the device refused it");

async function setAside(test: SelfTest, unit: SetUnit, setting: Setting): Promise<void> {
  const found = await persist(() => setting.read(unit));
  if (!found && wasRefused()) throw new Error(REFUSED);
  const set = found && setting.opened(found);
  if (!found || !set || Object.keys(set).length === 0) return;
  const open = { ...found, ...set };
  noteAside(unit.mac, { what: setting.what, found, set });
  if (!(await persist(() => setting.write(unit, open, found)))) {
    forgetAside(unit.mac, setting.what);
    throw new Error(REFUSED);
  }
  test.cleared.push(...setting.lines(found));
  test.onExit(
    setting.what,
    restoring(test, setting, () => setting.write(unit, found, open)),
  );
  if (setting === FEATURES) await modeChanged(test, found as DeviceFeatures);
  // An address just announced would be counted among the first round's frames.
  if (setting === ENDPOINTS) await settledCounters(test);
}

/** The note on a setting has done its work when the unit has it back, or is gone. */
function restoring(
  test: SelfTest,
  { what }: Pick<Changed, "what">,
  restore: () => boolean | Promise<boolean>,
): () => Promise<boolean> {
  return async () => {
    const isBack = await restore();
    if (isBack || test.isGone) forgetAside(test.entry.info.mac, what);
    return isBack;
  };
}

/** A change of the port mode takes both links down, and they need so long to return. */
const MODE_CHANGE_MS = 2500;

async function modeChanged(test: SelfTest, found: DeviceFeatures): Promise<void> {
  if (found.InlineMode === 1) test.modeChanged = "Inline";
  else if (found.Loopback === 1) test.modeChanged = "Loopback";
  if (test.modeChanged) await test.wait(MODE_CHANGE_MS);
}

/**
 * Nobody wants these back: they are what an eye scan leaves that did not finish, as one that this
 * run cut short.
 */
function endEyeScan({ dev, cleared }: SelfTest): void {
  if (device.unsilence(dev)) {
    cleared.push("the capture branches were silenced - an eye scan that did not finish");
  }
  if (device.releaseEqualisers(dev)) {
    cleared.push("the receivers' equalisers were held - an eye scan that did not finish");
  }
}

/** What was given back may have taken the links down. */
const LINKS_BACK_MS = 1500;

/**
 * To be called first, so that it is given back last, when the links have returned: a Manager that ends
 * while the unit is tested removes its note on a cut only where it finds the stage open.
 */
export async function openTunnels(test: SelfTest): Promise<void> {
  await tried(test, "could not read the tunnel filters", () => letAllThrough(test));
  test.onExit("links", () => sleep(LINKS_BACK_MS));
}

/**
 * A port that terminates a tunnel lets nothing else through. The program that does so sets it, and no
 * other may after a test that was killed: frames would be hidden with nobody there to say so. For the
 * same reason a tunnel service that has ended meanwhile, and its note with it, gets no cut back.
 */
function letAllThrough(test: SelfTest): void {
  const { dev, entry } = test;
  if (!hwAble(entry)) return;
  const hasNote = (port: PortIndex) => cutNotes[port].find(entry.info.mac) !== null;
  const found = BOTH.flatMap((port) => {
    const value = device.fpgaPeek(dev, CUT_REGISTERS[port])?.[0];
    return value ? [{ port, register: CUT_REGISTERS[port], value, hadNote: hasNote(port) }] : [];
  });
  if (found.length === 0) return;
  if (!found.every(({ register }) => device.fpgaPoke(dev, register, [0]))) throw new Error(REFUSED);
  test.cleared.push(
    ...found.map(({ port }) => `port ${"AB"[port]} was letting one tunnel through`),
  );
  test.onExit("tunnel filters", () =>
    found.every(
      ({ port, register, value, hadNote }) =>
        (hadNote && !hasNote(port)) || device.fpgaPoke(dev, register, [value]),
    ),
  );
}

/** To be called before the port mode changes, which may cost the unit its speeds. */
export async function keepSpeeds(test: SelfTest): Promise<void> {
  const { id, entry, caps } = test;
  const unit = { handle: id, mac: entry.info.mac };
  const keep = async <Found extends object>(speeds: Changed<Found>): Promise<Found | null> => {
    const found = await persist(() => speeds.read(unit));
    if (found) {
      const giveBack = () => speeds.write(unit, found, found);
      test.onExit("port speeds", restoring(test, speeds, giveBack));
    }
    return found;
  };
  if (entry.info.tenG) test.cages = await keep(CAGE_SPEEDS);
  else if (has(caps, CAPABILITY.speedControl)) test.offered = await keep(OFFERED);
}
