/** Named settings of the whole fleet, and what happens to it later. */

import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { appRoot } from "../src/core/basics/approot.ts";
import { messageOf } from "../src/core/shared/failure.ts";
import { simAdd, simFail, simPlug, simReset, simSet, simUnits, simUnplug } from "./library.ts";

type Keys = Record<string, string | number>;

interface Failure {
  unit: string;
  call: string;
  code: number;
  times?: number;
}

interface Change {
  /** Keys of the fleet itself. */
  all?: Keys;
  /** Keys of each unit named. */
  units?: Record<string, Keys>;
  /** Units that stay or go off the bus. */
  unplug?: string[];
  fail?: Failure[];
}

export interface Scenario extends Change {
  /** Every scenario starts from the default fleet. */
  base?: "default";
  /** New units, each with the unit that it is like. */
  add?: Record<string, string>;
  /** Changes that follow, each `after` so many seconds from the start. */
  steps?: (Change & { after: number })[];
}

const WORDS: Record<keyof Scenario, true> = {
  base: true,
  add: true,
  all: true,
  units: true,
  unplug: true,
  fail: true,
  steps: true,
};

const folder = () => join(appRoot(), "sim/scenarios");

function scenarioNames(): string[] {
  const files = readdirSync(folder()).filter((name) => name.endsWith(".json"));
  return [...files.map((name) => name.slice(0, -".json".length)), "build-<n>"].sort();
}

/** Reads a named scenario or a file. */
export function readScenario(nameOrFile: string): Scenario {
  const build = /^build-(\d+)$/.exec(nameOrFile);
  if (build) return { units: { tap: { fpga: Number(build[1]) } } };

  const named = join(folder(), `${nameOrFile}.json`);
  const path = /^[\w-]+$/.test(nameOrFile) && existsSync(named) ? named : nameOrFile;
  if (!existsSync(path)) {
    throw new Error(`no scenario "${nameOrFile}"; there are ${scenarioNames().join(", ")}`);
  }
  let scenario: Scenario;
  try {
    scenario = JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    throw new Error(`${path}: ${messageOf(error)}`);
  }
  const unknown = Object.keys(scenario).find((word) => !(word in WORDS));
  if (unknown !== undefined) throw new Error(`${path}: unknown word "${unknown}"`);
  if (scenario.base !== undefined && scenario.base !== "default") {
    throw new Error(`${path}: the only base is "default"`);
  }
  return scenario;
}

function setKeys(unit: string, keys: Keys): void {
  for (const [key, value] of Object.entries(keys)) simSet(unit, key, value);
}

function apply(change: Change): void {
  if (change.all) setKeys("*", change.all);
  for (const [unit, keys] of Object.entries(change.units ?? {})) setKeys(unit, keys);
  for (const { unit, call, code, times } of change.fail ?? []) simFail(unit, call, code, times);
}

/**
 * Sets the fleet up: everything is applied while all units are unplugged, so that all of it counts
 * when they are found. Later steps run in this process and keep it alive.
 */
export function useScenario(scenario: string | Scenario): void {
  const wanted = typeof scenario === "string" ? readScenario(scenario) : scenario;
  const absent = new Set(wanted.unplug);
  simReset();
  try {
    for (const [unit, like] of Object.entries(wanted.add ?? {})) simAdd(unit, like);
    apply(wanted);
  } finally {
    for (const unit of simUnits()) if (!absent.has(unit) && !absent.has("*")) simPlug(unit);
  }
  for (const step of wanted.steps ?? []) {
    setTimeout(() => {
      apply(step);
      for (const unit of step.unplug ?? []) simUnplug(unit);
    }, step.after * 1000);
  }
}
