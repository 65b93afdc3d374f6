/**
 * Settings that mute, cut, filter or pace traffic would read as faults of the unit. A run sets them
 * aside before its first test and gives them back at its end.
 */

import { setTimeout as sleep } from "node:timers/promises";
import { has } from "../../core/caps.ts";
import { writeFeatures } from "../../core/featurewrite.ts";
import { ddHandleOf } from "../../core/memcapture.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import { CUT_REGISTERS, hwAble } from "../../core/tunnel/cut.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import { settledCounters } from "./counters.ts";
import type { SelfTest } from "./engine.ts";

/** A setting that is in the way. */
interface Obstacle {
  readonly what: string;
  /** What the user had set. */
  readonly lines: readonly string[];
  readonly clear: () => boolean | Promise<boolean>;
  readonly restore: () => unknown;
}

type Finder = (test: SelfTest, handle: number) => Obstacle | null;

/** Each with what a failure in it is told as. */
const FINDERS: readonly (readonly [trouble: string, find: Finder])[] = [
  ["could not set the capture features", captureFeatures],
  ["could not read the packet type filter", typeFilter],
  ["could not read the field filter", fieldFilter],
  ["could not read the pattern filter", patternFilter],
  ["could not read the traffic profile", trafficProfile],
  ["could not read the tunnel endpoints", tunnelEndpoints],
  ["could not read the tunnel filters", tunnelFilters],
];

/** Never throws: the tests find out what a setting that stayed comes to. */
export async function neutralise(test: SelfTest): Promise<void> {
  const handle = await ddHandleOf(test.entry);
  if (handle === null) {
    test.log("no capture handle - nothing to set aside");
    return;
  }
  endEyeScan(test);
  for (const [trouble, find] of FINDERS) {
    try {
      const found = find(test, handle);
      if (found) await setAside(test, found);
    } catch (failure) {
      test.warn(`${trouble}: ${messageOf(failure)}`);
    }
  }
  for (const line of test.cleared) test.log(`set aside for the run: ${line}`);
}

async function setAside(test: SelfTest, { what, lines, clear, restore }: Obstacle): Promise<void> {
  if (!(await clear())) throw new Error("the device refused it");
  test.cleared.push(...lines);
  test.onExit(what, restore);
}

/**
 * Nobody wants these back: they are what an eye scan leaves that did not finish, as one that this
 * run cut short.
 */
function endEyeScan({ dev, cleared }: SelfTest): void {
  const { silenced, held } = device.eyeScanHeal(dev);
  if (silenced) {
    cleared.push("the capture branches were silenced - an eye scan that did not finish");
  }
  if (held) {
    cleared.push("the receivers' equalisers were held - an eye scan that did not finish");
  }
}

/** A change of the port mode takes both links down, and they need so long to return. */
const MODE_CHANGE_MS = 2500;

const IN_THE_WAY = [
  "InlineMode",
  "Loopback",
  "DisablePortA",
  "DisablePortB",
  "Slicing",
  "StatisticsOnly",
] as const satisfies readonly (keyof DeviceFeatures)[];

function captureFeatures(test: SelfTest, handle: number): Obstacle | null {
  const found = capture.featuresGet(handle);
  const set = IN_THE_WAY.filter((name) => found?.[name] === 1);
  if (!found || set.length === 0) return null;
  const open = { ...found, ...Object.fromEntries(set.map((name) => [name, 0])) };
  const unit = { handle, mac: test.entry.info.mac };
  return {
    what: "capture features",
    lines: featureLines(found),
    async clear() {
      if (!(await writeFeatures(unit, open, found))) return false;
      if (found.InlineMode === 1) test.modeChanged = "Inline";
      else if (found.Loopback === 1) test.modeChanged = "Loopback";
      if (test.modeChanged) await sleep(MODE_CHANGE_MS);
      return true;
    },
    restore: () => writeFeatures(unit, found, open),
  };
}

/** The port mode is told by the test of the patch cable. */
function featureLines(found: DeviceFeatures): string[] {
  const lines: string[] = [];
  const ports = [found.DisablePortA === 1 ? "A" : "", found.DisablePortB === 1 ? "B" : ""];
  const which = ports.filter(Boolean).join(" and ");
  if (which) lines.push(`port ${which} was not being captured`);
  if (found.Slicing === 1) lines.push(`slicing was on at ${found.SlicingLength} bytes`);
  if (found.StatisticsOnly === 1) lines.push("the unit was in statistics-only mode");
  return lines;
}

function typeFilter(_: SelfTest, handle: number): Obstacle | null {
  const found = capture.typeFilterGet(handle);
  if (found === null || found === device.ALL_TYPES) return null;
  const blocked = [...(found ^ device.ALL_TYPES).toString(2)].filter((bit) => bit === "1").length;
  const types = blocked === 1 ? "packet type was" : "packet types were";
  return {
    what: "packet type filter",
    lines: [`${blocked} ${types} not being captured`],
    clear: () => capture.typeFilterSet(handle, device.ALL_TYPES),
    restore: () => capture.typeFilterSet(handle, found),
  };
}

function fieldFilter(_: SelfTest, handle: number): Obstacle | null {
  const found = capture.fieldFilterGet(handle);
  if (!found?.enabled) return null;
  return {
    what: "field filter",
    lines: ["a field filter was set"],
    clear: () => capture.fieldFilterSet(handle, found.rec, false),
    restore: () => capture.fieldFilterSet(handle, found.rec, true),
  };
}

function patternFilter(_: SelfTest, handle: number): Obstacle | null {
  const found = capture.dpiGet(handle);
  if (!found?.enabled) return null;
  return {
    what: "pattern filter",
    lines: ["a pattern filter was set"],
    clear: () => capture.dpiSet(handle, found.data, found.mask, false),
    restore: () => capture.dpiSet(handle, found.data, found.mask, true),
  };
}

/** It changes the gaps by itself, and a round works its time out from the gap. */
function trafficProfile({ dev, entry }: SelfTest): Obstacle | null {
  const found = entry.info.tenG ? device.pktgenProfileGet(dev) : null;
  if (!found) return null;
  const { mode, jitterWords, rateDomain, oscillate, minWords, maxWords, stepEighths } = found;
  if (!(mode || jitterWords || rateDomain || oscillate || minWords || maxWords || stepEighths)) {
    return null;
  }
  return {
    what: "traffic profile",
    lines: ["the generator was carrying a traffic profile"],
    clear: () => device.pktgenProfileSet(dev, device.NO_PROFILE),
    restore: () => device.pktgenProfileSet(dev, found),
  };
}

const PORTS = [0, 1] as const;

/** The unit announces their addresses by itself, in the middle of a round. */
function tunnelEndpoints(test: SelfTest, handle: number): Obstacle | null {
  const found = PORTS.flatMap((port) => {
    const endpoint = capture.tunnelEndpointGet(handle, port);
    return endpoint?.enabled ? [{ ...endpoint, port }] : [];
  });
  if (found.length === 0) return null;
  const setAll = (enabled: boolean) =>
    found.every(({ port, ip, vlan }) =>
      capture.tunnelEndpointSet(handle, port, enabled, ip.split(".").map(Number), vlan),
    );
  return {
    what: "tunnel endpoints",
    lines: found.map(({ port, ip }) => `port ${"AB"[port]} was answering for ${ip}`),
    async clear() {
      if (!setAll(false)) return false;
      // One just announced would be counted among the first round's frames.
      await settledCounters(test);
      return true;
    },
    restore: () => setAll(true),
  };
}

/** A port that terminates a tunnel lets nothing else through. */
function tunnelFilters({ dev, entry }: SelfTest): Obstacle | null {
  if (!hwAble(entry)) return null;
  const found = PORTS.flatMap((port) => {
    const register = CUT_REGISTERS[port];
    const value = device.fpgaPeek(dev, register)?.[0];
    return value ? [{ port, register, value }] : [];
  });
  if (found.length === 0) return null;
  return {
    what: "tunnel filters",
    lines: found.map(({ port }) => `port ${"AB"[port]} was letting one tunnel through`),
    clear: () => found.every(({ register }) => device.fpgaPoke(dev, register, [0])),
    restore: () => found.every(({ register, value }) => device.fpgaPoke(dev, register, [value])),
  };
}

/** What the tests themselves change, for the end of the run. */
export function keepPorts(test: SelfTest): void {
  const { dev, id, entry, caps, topSpeed, canGenerate } = test;
  if (entry.info.tenG) {
    const oneGig = topSpeed.kind === "10g" && topSpeed.oneGig;
    test.onExit(
      "port speeds",
      () => device.setSpeedMode(dev, 0, oneGig) && device.setSpeedMode(dev, 1, oneGig),
    );
  } else if (has(caps, CAPABILITY.speedControl)) {
    const found = capture.portsSpeed(id);
    if (found) test.onExit("port speeds", () => capture.setPortsSpeed(id, found));
  }
  if (!canGenerate) return;
  const route = device.pktgenRouteGet(dev);
  if (route !== null) test.onExit("generator routing", () => device.pktgenRoute(dev, route));
  test.onExit("generator", () => device.pktgenStop(dev, 0));
}
