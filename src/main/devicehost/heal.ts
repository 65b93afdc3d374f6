/** Clears what a killed program can leave armed in a unit. */

import * as benchlock from "../../core/benchlock.ts";
import * as memcapture from "../../core/memcapture.ts";
import { BOTH, type PortIndex } from "../../core/shared/ports.ts";
import { HOLD_TAKEOVER, LATCH_FPGA, REG_TSL_CTRL } from "../../core/tsmonitor.ts";
import { CUT_REGISTERS, cutNotes, hwAble } from "../../core/tunnel/cut.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import { insist } from "../capture/refusals.ts";
import * as device from "../device/index.ts";
import * as features from "../features.ts";
import { giveBackAside } from "../selftest/leftaside.ts";
import type { UnitEntry } from "./entry.ts";
import { endEyeScan } from "./eyescan.ts";
import { finishUpdate } from "./update.ts";

/**
 * For a unit just found: no work of this process can be under way in it. Each step sees for itself
 * that no other program is at that work.
 */
export function heal(entry: UnitEntry): void {
  endTunnelCuts(entry).catch(() => {});
  endLentDetectors(entry).catch(() => {});
  endEyeScan(entry);
  releaseRing(entry);
  releaseTakeover(entry);
  stopBench(entry);
  endSelfTest(entry);
  void finishUpdate(entry);
}

const isCapturedElsewhere = ({ info }: UnitEntry) => memcapture.heldElsewhere(info.mac);

/** The first bitstream whose capture ring can be held. */
const FPGA_RING_HOLD = 421;

function releaseRing(entry: UnitEntry): void {
  const { id, tenG, fpga } = entry.info;
  if (!tenG || (fpga ?? 0) < FPGA_RING_HOLD || isCapturedElsewhere(entry)) return;
  if (memcapture.ringRelease(entry)) {
    console.log(`[device ${id} was left with its capture ring held - released]`);
  }
}

/** The units whose stages this process has looked at, by MAC. */
const known = new Set<string | null>();

/**
 * Tunnel termination arms the stage again when it is still wanted. What has no note may be a script's:
 * it stays while somebody captures, and in a unit that is back, which has lost whatever was older.
 */
async function endTunnelCuts(entry: UnitEntry): Promise<void> {
  clearTunnelCuts(entry);
  const { mac } = entry.info;
  if (!hwAble(entry) || known.has(mac)) return;
  if (mac !== null) known.add(mac);
  const found = BOTH.filter((port) => cutControl(entry, port) !== 0);
  if (found.length === 0) return;
  const handle = await memcapture.ddHandleOf(entry);
  if (handle !== null && memcapture.isCaptured(mac, handle)) return;
  // By now the window may have asked for one.
  clearTunnelCuts(entry, (port) => found.includes(port) && !cutNotes[port].find(mac));
}

/** Undefined while the unit refuses to tell. */
const cutControl = ({ device: unit }: UnitEntry, port: PortIndex) =>
  insist(() => device.fpgaPeek(unit, CUT_REGISTERS[port]))?.[0];

/** Unless told which, those that this program's service has armed, or that of one that was killed. */
export function clearTunnelCuts(
  entry: UnitEntry,
  isLeft = (port: PortIndex) => cutNotes[port].find(entry.info.mac) !== null,
): void {
  const { device: unit, info } = entry;
  if (!hwAble(entry) || tunnelend.watchedElsewhere(info.mac)) return;
  for (const port of BOTH.filter(isLeft)) {
    const base = CUT_REGISTERS[port];
    const control = cutControl(entry, port);
    // While the unit answered, a script may have armed it anew.
    if (control && isLeft(port) && insist(() => device.fpgaPoke(unit, base, [0]))) {
      console.log(`[device ${info.id} was left de-tunnelling at 0x${base.toString(16)} - cleared]`);
    } else if (control !== 0) {
      continue;
    }
    cutNotes[port].remove(info.mac);
  }
}

/** They ran for the records of a capture. */
async function endLentDetectors(entry: UnitEntry): Promise<void> {
  const { id, mac } = entry.info;
  if (features.lentPorts(entry).length === 0) return;
  const handle = await memcapture.ddHandleOf(entry);
  if (handle === null || memcapture.isCaptured(mac, handle)) return;
  features.rest(entry);
  console.log(`[device ${id} was left with detectors on for a capture's records - off]`);
}

/** A run of the stability bench can keep the timestamps from following a PPS. */
function releaseTakeover(entry: UnitEntry): void {
  const { device: unit, info } = entry;
  if ((info.fpga ?? 0) < LATCH_FPGA || isCapturedElsewhere(entry)) return;
  const control = device.fpgaPeek(unit, REG_TSL_CTRL)?.[0] ?? 0;
  if (control & HOLD_TAKEOVER) {
    device.fpgaPoke(unit, REG_TSL_CTRL, [control & ~HOLD_TAKEOVER]);
    console.log(`[device ${info.id} was left with the GPS takeover held off - released]`);
  }
}

/** It would send for weeks. */
function stopBench({ device: unit, info }: UnitEntry): void {
  if (!device.pktgenIsTied(unit) || benchlock.heldElsewhere(info.mac)) return;
  device.pktgenStop(unit, 0);
  console.log(`[device ${info.id} was left sending for a stability bench - stopped]`);
}

/** For a test that was killed: slicing and filters would stay off without a word. */
export function endSelfTest({ info: { id, mac } }: UnitEntry): void {
  const tell = (what: string) =>
    console.log(`[device ${id} was left with its ${what} set aside for a self test - given back]`);
  giveBackAside({ handle: id, mac }).then(
    (given) => given.forEach(tell),
    () => {},
  );
}
