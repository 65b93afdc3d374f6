/**
 * The round of the units, once a second: a reading of each, or a heartbeat of one that must not be
 * touched. They are taken one after another, since their transactions share one bus. One unit's
 * figures belong together and are read without giving way; between two units, others have their turn.
 */

import * as testlock from "../../core/basics/testlock.ts";
import { BEING_WRITTEN } from "../../core/shared/devices.ts";
import type { Reading } from "../../core/shared/reading.ts";
import { hurried } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import * as selftest from "../selftest.ts";
import { backOff, GIVE_UP_MS, isLeftAlone } from "./backoff.ts";
import { maybeCableTest } from "./cabletest.ts";
import { due } from "./due.ts";
import { type UnitEntry, units } from "./entry.ts";
import { giveBack } from "./events.ts";
import { endSelfTest } from "./heal.ts";
import { mark, post } from "./host.ts";
import { type Lap, readUnit } from "./reading.ts";
import { scan, writersChanged } from "./scan.ts";
import { turn } from "./turns.ts";
import { followUpdate } from "./update.ts";

/** Enough for the status of the unit's capture, which comes last. */
const STATUS_MS = 500;

/** A unit that is left alone is asked this often whether its capture still runs. */
const END_PERIOD_MS = 5000;

let isFirst = true;

export async function sample(): Promise<void> {
  for (const entry of units.values()) {
    await turn();
    // It may have gone meanwhile.
    if (units.get(entry.info.id) === entry) hurried(() => tell(entry));
  }
  if (writersChanged()) scan();
}

function tell(entry: UnitEntry): void {
  const testedElsewhere = testlock.heldElsewhere(entry.info.mac);
  if (entry.wasTestedElsewhere && !testedElsewhere) endSelfTest(entry);
  entry.wasTestedElsewhere = testedElsewhere;
  const isOver = endedItsCapture(entry);
  if (isLeftAlone(entry) && !isOver) {
    postHeartbeat(entry, { slow: true });
  } else if (capture.flashWriter(entry.info.id)) {
    // The write goes through the unit's control path: not one register is touched meanwhile.
    postHeartbeat(entry, { updating: true });
    followUpdate(entry);
  } else if (testedElsewhere || selftest.isRunning(entry.info.id)) {
    // More reads than these would cost the test's capture frames.
    const links = device.links(entry.device);
    const speedMode = entry.info.tenG ? device.speedMode(entry.device) : null;
    postHeartbeat(entry, { links, rj45: links?.rj45, speedMode, testedElsewhere });
  } else {
    sampleUnit(entry, isOver);
  }
}

/** A slow unit is asked that by itself: its user would wait long for what nobody records. */
function endedItsCapture(entry: UnitEntry): boolean {
  const handle = entry.ddHandle ?? null;
  if (!entry.backoff || !entry.ownCapture?.runs || handle === null) return false;
  const isDue = due(entry, "end", END_PERIOD_MS) || !isLeftAlone(entry);
  return isDue && capture.ddStatus(handle)?.running === false;
}

function postHeartbeat(entry: UnitEntry, more: Partial<Reading>): void {
  const payload: Reading = {
    id: entry.info.id,
    at: Date.now(),
    selfTest: true,
    links: entry.linkHistory?.last ?? null,
    rj45: entry.linkHistory?.last?.rj45,
    ...more,
  };
  post({ kind: "sample", payload });
}

/** With `isOver` the reading is of the unit's capture alone, which has ended. */
function sampleUnit(entry: UnitEntry, isOver: boolean): void {
  const started = performance.now();
  const costs = new Map<string, number>();
  let lapStart = started;
  let patienceMs = isOver ? 0 : GIVE_UP_MS;
  const charge: Lap = (group) => {
    const now = performance.now();
    costs.set(group, (costs.get(group) ?? 0) + now - lapStart);
    lapStart = now;
  };
  const lap: Lap = (group) => {
    charge(group);
    // However slow the unit is, the user is told that its capture has ended.
    if (group === "capture" && entry.ownCapture?.runs) {
      patienceMs = Math.max(GIVE_UP_MS, lapStart - started + STATUS_MS);
    }
    if (capture.flashWriter(entry.info.id)) throw new Error(BEING_WRITTEN);
  };
  const check = () => {
    if (performance.now() - started > patienceMs) throw new Error("the unit answers too slowly");
  };
  const reading = capture.checkingEachCall(check, () => readUnit(entry, lap));
  charge("capture");
  if (capture.flashWriter(entry.info.id)) {
    // Half of it are answers that were refused; its events are true.
    giveBack(entry, reading.log);
    postHeartbeat(entry, { updating: true });
    return;
  }
  maybeCableTest(entry, reading).catch(() => {});
  if (isFirst) {
    isFirst = false;
    mark(`first sample posted for ${entry.info.id}`);
  }
  post({ kind: "sample", payload: reading });

  const took = Math.round(performance.now() - started);
  if (!isOver && backOff(entry, took)) console.log(slowLine(entry, reading, took, costs));
}

function slowLine(
  { info, features }: UnitEntry,
  reading: Reading,
  took: number,
  costs: ReadonlyMap<string, number>,
): string {
  const worst = [...costs]
    .filter(([, ms]) => ms >= 50)
    .sort(([, a], [, b]) => b - a)
    .slice(0, 3)
    .map(([group, ms]) => `${group} ${Math.round(ms)} ms`);
  const detectors = features?.microburst.map((on) => (on ? "on" : "off")) ?? ["off", "off"];
  const bursts = reading.summary?.map((second) => second?.bursts ?? "-") ?? ["-", "-"];
  return [
    `[device ${info.id}: slow, ${took} ms (${worst.join(", ")})`,
    `FPGA ${info.fpga ?? "?"}, firmware ${info.firmware ?? "?"}`,
    `detectors ${detectors.join("/")}, bursts ${bursts.join("/")}`,
    `${reading.senders?.length ?? 0} sender tables]`,
  ].join("; ");
}
