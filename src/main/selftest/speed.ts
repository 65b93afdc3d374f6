/** Puts a unit at a speed and makes sure that it got there. */

import { setTimeout as sleep } from "node:timers/promises";
import { has } from "../../core/caps.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import type { DeviceInfo } from "../../core/shared/devices.ts";
import type { LinkReading } from "../../core/shared/reading.ts";
import type { PortSpeed } from "../../core/shared/unitrecords.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";
import type { TestRun } from "./testrun.ts";

/** One speed that a unit is put through. */
export type Speed = {
  /** Stands behind the @ in the ids of the tests at this speed. */
  readonly key: string;
  readonly label: string;
  readonly lineMbps: number;
} & (
  | { readonly kind: "10g"; readonly oneGig: boolean }
  /** The PHY advertises this speed alone. */
  | { readonly kind: "copper"; readonly field: keyof PortSpeed }
  | { readonly kind: "none" }
);

/** Fastest first. */
export type Speeds = readonly [Speed, ...Speed[]];

const SFP_SPEEDS: Speeds = [
  { key: "10G", label: "10 Gb/s", lineMbps: 10_000, kind: "10g", oneGig: false },
  { key: "1G", label: "1 Gb/s", lineMbps: 1000, kind: "10g", oneGig: true },
];
const COPPER_SPEEDS: Speeds = [
  { key: "1G", label: "1 Gb/s", lineMbps: 1000, kind: "copper", field: "_1000_FullDuplex" },
  { key: "100M", label: "100 Mb/s", lineMbps: 100, kind: "copper", field: "_100_FullDuplex" },
  { key: "10M", label: "10 Mb/s", lineMbps: 10, kind: "copper", field: "_10_FullDuplex" },
];
const NATIVE: Speed = { key: "native", label: "its native speed", lineMbps: 1000, kind: "none" };

/** The speeds that a unit with these capabilities is put through. */
export function buildSpeeds({ tenG }: Pick<DeviceInfo, "tenG">, caps: bigint): Speeds {
  if (tenG) return SFP_SPEEDS;
  return has(caps, CAPABILITY.speedControl) ? COPPER_SPEEDS : [NATIVE];
}

const LINK_MS = 12_000;
const POLL_MS = 250;

/** Waits for both ports to come up; the last reading of the links, whatever it says. */
export async function waitLink(test: SelfTest, ms = LINK_MS): Promise<LinkReading | null> {
  const end = performance.now() + ms;
  for (;;) {
    const links = device.links(test.dev);
    if ((links?.a && links.b) || performance.now() > end) return links;
    await sleep(POLL_MS);
    await test.settle();
  }
}

export interface SpeedStep {
  readonly ok: boolean;
  /** Empty when it is ok. */
  readonly why: string;
  /** What the unit says of its ports. */
  readonly at?: string;
}

/** After a change the ports take this long to leave the old speed. */
const CHANGE_MS = 1200;

export async function ensureSpeed(test: SelfTest, sp: Speed): Promise<SpeedStep> {
  if (sp.kind !== "10g") {
    test.speed = sp;
    return { ok: true, why: "" };
  }
  const { dev } = test;
  const { oneGig } = sp;
  const modes = () => device.speedMode(dev) ?? [null, null];
  const name = (mode: boolean | null, unit: string) => `${mode ? 1 : 10}${unit}`;
  const at = ([a, b]: readonly (boolean | null)[]) =>
    `A ${name(a ?? null, " Gb/s")}, B ${name(b ?? null, " Gb/s")}`;
  if (modes().some((mode) => mode !== oneGig)) {
    if (!(device.setSpeedMode(dev, 0, oneGig) && device.setSpeedMode(dev, 1, oneGig))) {
      return { ok: false, why: "the library refused the speed change", at: at(modes()) };
    }
    await sleep(CHANGE_MS);
    await waitLink(test);
  }
  const now = modes();
  const ok = now.every((mode) => mode === oneGig);
  if (ok) test.speed = sp;
  const why = `the unit reads A ${name(now[0], "G")}, B ${name(now[1], "G")}`;
  return { ok, why: ok ? "" : why, at: at(now) };
}

/** The speed step of a traffic test, which cannot go on without. */
export async function atSpeed(test: SelfTest, r: TestRun, sp: Speed): Promise<boolean> {
  const { ok, why } = await ensureSpeed(test, sp);
  if (!r.check(`the unit is at ${sp.label}`, ok, why)) return false;
  const links = await waitLink(test);
  return r.check("both ports are up", Boolean(links?.a && links.b), "the link did not come back");
}
