/** The runs of the timestamp monitor: one on each unit at most, whether or not a window looks on. */

import { inOrder } from "../../core/basics/inorder.ts";
import { isTested, RUNS_ALREADY } from "../../core/basics/testlock.ts";
import * as benchlock from "../../core/benchlock.ts";
import { hasGenerator } from "../../core/describe.ts";
import { keepDetectors } from "../../core/keepdetectors.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { MonitorRequest, StabilitySnapshot } from "../../core/shared/stability.ts";
import { wording } from "../../core/shared/wording.ts";
import { TsMonitor } from "../../core/tsmonitor.ts";
import * as tunnelend from "../../core/tunnelend.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import { type UnitEntry, units } from "./entry.ts";
import { safe } from "./host.ts";

type Monitor = TsMonitor<UnitEntry>;

const PUMP_MS = 50;

const GENERATOR_GONE = wording("the generator is gone");
const ALREADY_SENDS = wording(
  "the generator is already sending - stop it first, or choose another one",
);
const NOT_SPAN = wording(
  "the generator only sends in SPAN mode - disable Inline and Loopback on its unit’s Ports page first",
);

/** By the unit they watch: from before their start until their end has begun. */
const monitors = new Map<UnitEntry, Monitor>();
/** A unit's runs begin and end one after another. */
const ordered = inOrder<UnitEntry>();
let pumpTimer: NodeJS.Timeout | undefined;

/** The run of a unit, which counts from the moment it measures. */
export function monitorOf(entry: UnitEntry): Monitor | undefined {
  const monitor = monitors.get(entry);
  return monitor?.running ? monitor : undefined;
}

/** Whether a monitor drives the unit's generator, here or in another program. */
export function benchOwns(entry: UnitEntry): boolean {
  const isDriven = [...monitors.values()].some(({ gen }) => gen === entry);
  return isDriven || benchlock.heldElsewhere(entry.info.mac);
}

/** Whether a run reads the unit's memory stream: whoever else armed it would take its frames. */
export const benchCaptures = (entry: UnitEntry): boolean =>
  monitors.get(entry)?.config.capture ?? false;

export function startMonitor(
  entry: UnitEntry,
  { genId, ...config }: MonitorRequest,
  bins: number,
): Promise<StabilitySnapshot | { error: string }> {
  return ordered(entry, async () => {
    await end(entry);
    const isNamed = genId !== null && genId !== undefined && config.capture !== false;
    const gen = (isNamed && units.get(genId)) || null;
    if (isNamed && !gen) return { error: GENERATOR_GONE };
    if (gen && (benchOwns(gen) || !benchlock.take(gen.info.mac))) {
      return { error: benchlock.GENERATOR_TAKEN };
    }
    const isBusy = [entry, gen].some((unit) => unit && isTested(unit.info.mac));
    const refusal = isBusy ? RUNS_ALREADY : gen && whyNotBy(gen);
    if (refusal) {
      if (gen) benchlock.release(gen.info.mac);
      return { error: refusal };
    }

    const monitor = new TsMonitor(entry, gen, config);
    monitors.set(entry, monitor);
    try {
      await tunnelend.pause(entry, wording("timestamp monitor"));
      if (gen) await tunnelend.pause(gen, wording("stability bench"));
      await keepDetectors(entry, () => monitor.start());
    } catch (failure) {
      monitors.delete(entry);
      giveBack(monitor);
      return { error: messageOf(failure) };
    }
    pumpTimer ??= setInterval(safe(pump, "monitor"), PUMP_MS);
    return monitor.snapshot(bins);
  });
}

/** Why a run's frames cannot be sent by the unit's generator, or would take the place of somebody's. */
function whyNotBy({ device: unit, info }: UnitEntry): string | null {
  const features = insist(() => capture.featuresGet(unit.id));
  if (features?.InlineMode === 1 || features?.Loopback === 1) return NOT_SPAN;
  // A bitstream without a generator always reads as sending.
  const sends = hasGenerator(info) && device.pktgenStatus(unit, 0)?.running;
  return sends ? ALREADY_SENDS : null;
}

export function stopMonitor(entry: UnitEntry): Promise<Monitor | undefined> {
  return ordered(entry, () => end(entry));
}

async function end(entry: UnitEntry): Promise<Monitor | undefined> {
  const monitor = monitors.get(entry);
  if (!monitor) return undefined;
  monitors.delete(entry);
  try {
    await monitor.stop();
  } finally {
    giveBack(monitor);
  }
  return monitor;
}

function giveBack({ unit, gen }: Monitor): void {
  tunnelend.resume(unit, "timestamp monitor");
  if (gen) giveBackGenerator(gen);
}

function giveBackGenerator(gen: UnitEntry): void {
  benchlock.release(gen.info.mac);
  tunnelend.resume(gen, "stability bench");
}

/** For a process that ends: generators would go on sending without it. */
export async function endMonitors(): Promise<void> {
  await Promise.allSettled([...monitors.keys()].map(stopMonitor));
}

const isListed = (entry: UnitEntry) => units.get(entry.info.id) === entry;

function pump(): void {
  for (const [entry, monitor] of monitors) {
    if (!monitor.running) continue;
    // What has its id by now is another unit.
    if (monitor.gen && !isListed(monitor.gen)) {
      giveBackGenerator(monitor.gen);
      monitor.gen = null;
      monitor.error = GENERATOR_GONE;
    }
    if (isListed(entry)) step(monitor);
    else stopMonitor(entry).catch(() => {});
  }
  if (monitors.size === 0) {
    clearInterval(pumpTimer);
    pumpTimer = undefined;
  }
}

function step(monitor: Monitor): void {
  try {
    monitor.step();
  } catch (failure) {
    monitor.error = messageOf(failure);
  }
}
