/** Puts a unit at a speed and makes sure that it got there. */

import { setTimeout as sleep } from "node:timers/promises";
import { has } from "../../core/caps.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import type { DeviceInfo } from "../../core/shared/devices.ts";
import { type Rate, rateOf } from "../../core/shared/modulerate.ts";
import { BOTH, type PerPort } from "../../core/shared/ports.ts";
import type { LinkReading } from "../../core/shared/reading.ts";
import type { PortSpeed } from "../../core/shared/unitrecords.ts";
import { wording } from "../../core/shared/wording.ts";
import { persist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import * as device from "../device/index.ts";
import type { SelfTest } from "./engine.ts";
import { noteAside } from "./leftaside.ts";
import { CAGE_SPEEDS, OFFERED } from "./settings.ts";
import type { TestRun } from "./testrun.ts";

interface AnySpeed {
  /** Stands behind the @ in the ids of the tests at this speed. */
  readonly key: string;
  readonly label: string;
  readonly lineMbps: number;
}

export interface CageSpeed extends AnySpeed {
  readonly kind: "10g";
  readonly oneGig: boolean;
}

export interface CopperSpeed extends AnySpeed {
  readonly kind: "copper";
}

/** One speed that a unit is put through; of the last kind is one that cannot be set. */
export type Speed = CageSpeed | CopperSpeed | (AnySpeed & { readonly kind: "none" });

/** Fastest first. */
export type Speeds = readonly [Speed, ...Speed[]];

const FAST_CAGE: CageSpeed = {
  key: "10G",
  label: "10 Gb/s",
  lineMbps: 10_000,
  kind: "10g",
  oneGig: false,
};
const SLOW_CAGE: CageSpeed = {
  key: "1G",
  label: "1 Gb/s",
  lineMbps: 1000,
  kind: "10g",
  oneGig: true,
};
const COPPER_SPEEDS: Speeds = [
  { key: "1G", label: "1 Gb/s", lineMbps: 1000, kind: "copper" },
  { key: "100M", label: "100 Mb/s", lineMbps: 100, kind: "copper" },
  { key: "10M", label: "10 Mb/s", lineMbps: 10, kind: "copper" },
];
const NATIVE: Speed = {
  key: "native",
  label: wording("its native speed"),
  lineMbps: 1000,
  kind: "none",
};

/**
 * The speeds that a unit with these capabilities is put through. A module for 1 Gb/s carries nothing
 * at 10 Gb/s.
 */
export function buildSpeeds(
  { tenG }: Pick<DeviceInfo, "tenG">,
  caps: bigint,
  modules: readonly (Rate | null)[] = [],
): Speeds {
  if (tenG) return modules.includes("1g") ? [SLOW_CAGE] : [FAST_CAGE, SLOW_CAGE];
  // The single-pair PHY has its settings, but one speed alone.
  const singlePair = has(caps, CAPABILITY.cableDiag) && !has(caps, CAPABILITY.phyVSC8502);
  return has(caps, CAPABILITY.speedControl) && !singlePair ? COPPER_SPEEDS : [NATIVE];
}

const LINK_MS = 12_000;
const POLL_MS = 250;

/** By the speed code of a copper port; the codes after these are no speed that it is put through. */
const MBPS = [10, 100, 1000];

/** What each copper port runs at; undefined for one that is down or does not say. */
export const linkMbps = (links: LinkReading | null): (number | undefined)[] =>
  BOTH.map((port) => MBPS[links?.rj45?.[port]?.speed ?? -1]);

/** Whether both ports are up, and at that speed where they say at which. */
export function areUp(links: LinkReading | null, mbps?: number): boolean {
  const isThere = (at: number | undefined) => at === undefined || at === mbps;
  return Boolean(links?.a && links.b) && (mbps === undefined || linkMbps(links).every(isThere));
}

/** Waits for both ports to come up; the last reading of the links, whatever it says. */
export async function waitLink(
  test: SelfTest,
  ms = LINK_MS,
  mbps?: number,
): Promise<LinkReading | null> {
  const end = performance.now() + ms;
  for (;;) {
    const links = device.links(test.dev);
    if (areUp(links, mbps) || performance.now() > end) return links;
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

const SILENT = wording("the device did not answer for its port settings");

/** After a change the ports take this long to leave the old speed. */
const CHANGE_MS = 1200;

/** Answers at which speed the unit then is, and not at which it was told to be. */
export async function ensureSpeed(test: SelfTest, sp: Speed): Promise<SpeedStep> {
  if (sp.kind === "copper") return ensureCopperSpeed(test, sp);
  if (sp.kind === "10g") return ensureCageSpeed(test, sp);
  return { ok: true, why: "" };
}

async function ensureCageSpeed(test: SelfTest, sp: CageSpeed): Promise<SpeedStep> {
  const { dev, cages } = test;
  const before = cageModes(test);
  if (!isAtSpeed(before, sp)) {
    // They could not be given back what they had.
    if (!cages) return { ok: false, why: SILENT, at: cageText(before) };
    const { oneGig } = sp;
    const set = { A: oneGig, B: oneGig };
    noteAside(test.entry.info.mac, { what: CAGE_SPEEDS.what, found: cages, set });
    for (const port of BOTH) {
      if (await persist(() => device.setSpeedMode(dev, port, oneGig))) continue;
      const at = cageText(cageModes(test));
      return { ok: false, why: wording("the library refused the speed change"), at };
    }
    await test.wait(CHANGE_MS);
    await waitLink(test);
  }
  const modes = cageModes(test);
  const at = cageText(modes);
  if (!isAtSpeed(modes, sp)) {
    return { ok: false, why: `the unit reads ${cageText(modes, "10G", "1G")}`, at };
  }
  return { ok: true, why: "", at };
}

type CageModes = readonly (boolean | null)[];

/** Per port whether it runs at 1 Gb/s, null for one that does not say. */
export const cageModes = ({ dev }: SelfTest): CageModes => device.speedMode(dev) ?? [null, null];

export const isAtSpeed = (modes: CageModes, { oneGig }: CageSpeed): boolean =>
  modes.every((mode) => mode === oneGig);

/** What the module in each cage is made for; null for one that does not tell. */
export const moduleRates = (unit: device.Device): (Rate | null)[] =>
  BOTH.map((port) => {
    const module = device.sfpModule(unit, port);
    return module && rateOf(module);
  });

export const cageText = ([a, b]: CageModes, fast = "10 Gb/s", slow = "1 Gb/s"): string =>
  `A ${a ? slow : fast}, B ${b ? slow : fast}`;

const COPPER_MS = 15_000;

/** A link that negotiates no more is forced to the speed; no gigabit link comes up so. */
export async function ensureCopperSpeed(
  test: SelfTest,
  sp: CopperSpeed,
  { autoneg = true } = {},
): Promise<SpeedStep> {
  const taken = await advertise(test, sp, { autoneg });
  if (taken === null) return { ok: false, why: SILENT };
  if (!taken) return { ok: false, why: wording("the PHY refused the advertisement") };
  const links = await waitLink(test, COPPER_MS, sp.lineMbps);
  if (!areUp(links, sp.lineMbps)) {
    return { ok: false, why: `after 15 s ${copperText(links, sp)}` };
  }
  return { ok: true, why: "", at: `${sp.lineMbps} Mb/s both ports` };
}

/** What the ports run at instead of the speed. */
export function copperText(links: LinkReading | null, { lineMbps }: CopperSpeed): string {
  const [a, b] = linkMbps(links).map((at) => at ?? "down");
  return `the link reads A ${a}, B ${b} - wanted ${lineMbps}`;
}

/** Right after the write the old link still reads up. */
const RENEGOTIATE_MS = 500;

/**
 * Has both copper ports offer this speed alone. Answers whether the PHYs took it, null when the unit
 * does not tell what they offer.
 */
export async function advertise(
  { id, entry, offered }: SelfTest,
  { lineMbps }: CopperSpeed,
  { autoneg = true } = {},
): Promise<boolean | null> {
  const found = await persist(() => capture.portsSpeed(id));
  if (!found) return null;
  const only: Partial<PortSpeed> = {
    Autonegotiation: Number(autoneg),
    _1000_FullDuplex: Number(autoneg && lineMbps === 1000),
    _100_FullDuplex: Number(lineMbps === 100),
    _100_HalfDuplex: 0,
    _10_FullDuplex: Number(lineMbps === 10),
    _10_HalfDuplex: 0,
  };
  const [a, b] = found;
  const ports: PerPort<PortSpeed> = [
    { ...a, ...only },
    { ...b, ...only },
  ];
  if (offered) {
    noteAside(entry.info.mac, { what: OFFERED.what, found: offered, set: { ports } });
  }
  const taken = await persist(() => capture.setPortsSpeed(id, ports));
  if (taken) await sleep(RENEGOTIATE_MS);
  return taken;
}

/** The speed step of a traffic test, which cannot go on without. */
export async function atSpeed(test: SelfTest, r: TestRun, sp: Speed): Promise<boolean> {
  const { ok, why } = await ensureSpeed(test, sp);
  if (!r.check(`the unit is at ${sp.label}`, ok, why)) return false;
  return r.checkOr(
    wording("both ports are up"),
    areUp(await waitLink(test)),
    wording("the link did not come back"),
  );
}
