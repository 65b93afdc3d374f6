/** The generators of the two copper PHYs, and the wire that they need for themselves. */

import { setTimeout as sleep } from "node:timers/promises";
import { has } from "../../core/caps.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import { BOTH, type PerPort, type PortIndex } from "../../core/shared/ports.ts";
import type { PortStatistics } from "../../core/shared/unitrecords.ts";
import { wording } from "../../core/shared/wording.ts";
import { insist } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import type { SelfTest } from "./engine.ts";
import { forgetAside, noteAside } from "./leftaside.ts";
import { PHY_GENERATORS, type SetUnit } from "./settings.ts";
import { waitLink } from "./speed.ts";
import type { TestRun } from "./testrun.ts";
import { num } from "./text.ts";

/** Only units without a frame generator need them. */
export const canPhyGenerate = ({ caps, canGenerate }: SelfTest): boolean =>
  !canGenerate && [CAPABILITY.phyVSC8502, CAPABILITY.phyVSC8641].some((phy) => has(caps, phy));

export type PhyCounts = PerPort<PortStatistics>;

export const phyCounts = (handle: number): PhyCounts | null =>
  insist(() => capture.statisticsV1(handle))?.ports ?? null;

/** By how much a port has counted up. */
export const countedSince = (
  before: PhyCounts,
  after: PhyCounts,
  port: PortIndex,
  field: keyof PortStatistics,
): number => after[port][field] - before[port][field];

/** The frames that have reached a port, damaged ones too. */
export const arrivedSince = (before: PhyCounts, after: PhyCounts, port: PortIndex): number =>
  countedSince(before, after, port, "totalValid") + countedSince(before, after, port, "crcError");

/** The frames that a port cuts short when it stops have landed by then. */
const LANDED_MS = 600;

/** Tells of a generator that somebody else had started. */
export const noteInherited = (r: TestRun, from = ""): void =>
  r.note(wording("inherited"), `the generator was still running when this test started${from}`);

/** Whatever becomes of the round, neither port sends after it. Null when they would not start. */
export async function whileSending<Answer>(
  r: TestRun,
  { handle, mac }: SetUnit,
  lengthBytes: number,
  round: () => Promise<Answer>,
): Promise<Answer | null> {
  const { what } = PHY_GENERATORS;
  noteAside(mac, { what, found: { running: false }, set: { running: true } });
  try {
    const started = await phyGenBoth(handle, lengthBytes);
    return r.check(wording("both generators start"), started) ? await round() : null;
  } finally {
    await stopBoth(handle);
    forgetAside(mac, what);
  }
}

async function stopBoth(handle: number): Promise<void> {
  for (const port of BOTH) capture.pktGenStop(handle, port);
  await sleep(LANDED_MS);
}

/** What the Packet Generator page or a test that was killed left running would keep the wire busy. */
export async function stopOthers(r: TestRun, handle: number): Promise<void> {
  const ports = insist(() => capture.pktGenStats(handle));
  if (!ports?.some(({ running }) => running)) return;
  noteInherited(r);
  await stopBoth(handle);
}

const START_TRIES = 20;
const START_POLL_MS = 250;

/** Has both ports send to each other until they are stopped. */
async function phyGenBoth(handle: number, lengthBytes: number): Promise<boolean> {
  const start = (port: PortIndex) =>
    capture.pktGenStartEx(handle, port, {
      Continuous: 1,
      LengthBytes: lengthBytes,
      DestinationNibble: port === 0 ? 1 : 0,
      SourceNibble: port,
      RandomPayload: 1,
      PayloadPattern: 0,
      LowRate: 0,
      BadFcs: 0,
    });
  const started = BOTH.map((port) => insist(() => start(port)));
  if (!started.every(Boolean)) return false;
  for (let tries = 0; tries < START_TRIES; tries++) {
    await sleep(START_POLL_MS);
    if (capture.pktGenStats(handle)?.every(({ running }) => running)) break;
  }
  return true;
}

/** Frames a second. */
const BUSY = 100;

/**
 * With a patch cable between the ports, frames that came in while the unit was inline go round at
 * line rate until the link drops.
 */
export async function quietWire(test: SelfTest, r: TestRun, handle: number): Promise<boolean> {
  const before = await wireRate(handle);
  if (before < BUSY) return true;
  const found = `${Math.round(before)} frames/s with nothing generating`;
  test.log(`the wire is not idle: ${found} - dropping the link to empty it`);
  await bounceLink(test);
  const after = await wireRate(handle);
  const circulating = `${num(Math.round(after))} frames/s already circulating`;
  return r.check(wording("the wire is idle before the run"), after < BUSY, circulating);
}

const RATE_MS = 400;

/** The frames a second that the busier port receives. */
async function wireRate(handle: number): Promise<number> {
  const before = phyCounts(handle);
  const from = performance.now();
  await sleep(RATE_MS);
  const after = phyCounts(handle);
  const seconds = (performance.now() - from) / 1000;
  if (!before || !after) return 0;
  const frames = BOTH.map((port) => arrivedSince(before, after, port));
  return Math.max(...frames) / seconds;
}

const DROPPED_MS = 1500;

async function bounceLink(test: SelfTest): Promise<void> {
  const found = insist(() => capture.portsSpeed(test.id));
  if (!found) return;
  // Any change of what the ports offer takes the link down.
  const [a, b] = found.map((port) => ({ ...port, Autonegotiation: port.Autonegotiation ? 0 : 1 }));
  if (a && b) capture.setPortsSpeed(test.id, [a, b]);
  await sleep(DROPPED_MS);
  insist(() => capture.setPortsSpeed(test.id, found));
  await waitLink(test);
}
