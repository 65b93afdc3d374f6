/** A device host for each test of a file, and the units that it finds. */

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, vi } from "vitest";
import { simPlug, simReset, simSet } from "../../sim/control.ts";
import { HostProcess } from "../hostprocess.ts";

export const TAP = "00:00:5e:00:53:10";
export const GENERATOR = "00:00:5e:00:53:20";
export const LOOP = "00:00:5e:00:53:ff";
export const COPPER = "00:00:5e:00:53:40";

/** The home folder of the test's host. */
export let folder: string;
export let host: HostProcess;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "devicehost-"));
  simReset();
});
afterEach(async () => {
  await Promise.all([host, ...others.splice(0)].map((each) => each.quit()));
  rmSync(folder, { recursive: true, force: true });
});

export function start(...units: string[]): HostProcess {
  // Links are not read while the cable test runs that a host begins by itself.
  if (units.includes("cu")) simSet("*", "speed", 20);
  for (const unit of units) simPlug(unit);
  host = new HostProcess({
    HOME: folder,
    KELVANE_LINKSTATE: join(folder, "links.json"),
    KV_TIMING: "1",
    KV_T0: "1",
  });
  return host;
}

const others: HostProcess[] = [];

/** Another program on the same units; with another home it is another user's. */
export function startAnother(home = folder, env: NodeJS.ProcessEnv = {}): HostProcess {
  const other = new HostProcess({ HOME: home, ...env });
  others.push(other);
  return other;
}

/** One whose locks nobody here sees: it knows the units by another name of their folder. */
export const startStranger = (): HostProcess =>
  startAnother(join(folder, "stranger"), {
    KELVANE_SIM_DIR: `${process.env.KELVANE_SIM_DIR}/.`,
  });

/** For what must come, however busy the machine is. */
export function soon<Answer>(check: () => Answer | Promise<Answer>): Promise<Answer> {
  return vi.waitFor(check, { timeout: 15_000, interval: 10 });
}

/** When the host wrote the milestone, by its own clock. */
export function milestone(text: string): Promise<number> {
  return soon(() => {
    const lines = host.output.split("\n");
    const written = lines.find((line) => line.endsWith(`host: ${text}`));
    expect(written).toBeDefined();
    return Number(/\d+/.exec(written ?? "")?.[0]);
  });
}

/** How long it takes until the list holds exactly these units. */
export async function listed(...wanted: string[]): Promise<number> {
  const started = performance.now();
  const macs = () => host.devices.map(({ mac }) => mac);
  await soon(() => expect(macs()).toEqual(wanted));
  return performance.now() - started;
}
