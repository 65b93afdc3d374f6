/**
 * Tests copper cables by itself, so that a bad one is reported before anybody notices the
 * retransmissions. The test drops the link for a moment, so it runs once per stable gigabit link.
 */

import * as memcapture from "../../core/memcapture.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import { BOTH, type PerPort, type PortIndex } from "../../core/shared/ports.ts";
import type { CableTestReading, Reading } from "../../core/shared/reading.ts";
import { wasRefused } from "../capture/refusals.ts";
import * as capture from "../capture.ts";
import type { UnitEntry } from "./entry.ts";

const GIGABIT = 2;
const CABLE_STABLE_POLLS = 3;
const CABLE_COOLDOWN_MS = 300_000;

export interface CableTests {
  /** Under way because the user asked for them. */
  manual: number;
  /** On a unit that can be tested, from its first reading on. */
  automatic?: AutomaticTests;
}

interface AutomaticTests {
  /** Checks in a row that found the port at 1 Gb/s. */
  readonly stable: PerPort<number>;
  /** The port may be tested: it was seen off 1 Gb/s since its last test. */
  readonly armed: PerPort<boolean>;
  readonly lastRun: PerPort<number>;
  /** A test is being considered: its costly checks wait for their answers. */
  checking: boolean;
  running: boolean;
  readonly result: PerPort<CableTestReading | null>;
}

function testsOf(entry: UnitEntry): CableTests {
  entry.cableTests ??= { manual: 0 };
  return entry.cableTests;
}

/** While the PHY tests, its link registers read back meaningless. */
export function cableTestRuns({ cableTests }: UnitEntry): boolean {
  return Boolean(cableTests?.manual || cableTests?.automatic?.running);
}

/** Started by every full reading and not waited for. */
export async function maybeCableTest(entry: UnitEntry, { rj45 }: Reading): Promise<void> {
  // This copper PHY is the one that carries the cable test.
  if (!(entry.info.opts & CAPABILITY.phyVSC8502) || !rj45) return;
  const tests = testsOf(entry);
  tests.automatic ??= {
    stable: [0, 0],
    armed: [true, true],
    lastRun: [-Infinity, -Infinity],
    checking: false,
    running: false,
    result: [null, null],
  };
  const cable = tests.automatic;
  if (cableTestRuns(entry)) return;

  for (const port of BOTH) {
    if (rj45[port].speed === GIGABIT) {
      cable.stable[port]++;
    } else {
      cable.stable[port] = 0;
      cable.armed[port] = true;
    }
  }
  const wanted = () => BOTH.filter((port) => isDue(cable, port));
  if (wanted().length === 0 || cable.checking) return;

  cable.checking = true;
  const handle = await memcapture.ddHandleOf(entry).finally(() => {
    cable.checking = false;
  });
  // The link, or a test by hand, may have changed its mind during the wait.
  if (handle === null || cableTestRuns(entry) || !mayTakePhy(handle)) return;
  const port = wanted().find((candidate) => !maySaveEnergy(handle, candidate));
  if (port !== undefined) await runTest(cable, handle, port);
}

function isDue(cable: AutomaticTests, port: PortIndex): boolean {
  return (
    cable.armed[port] &&
    cable.stable[port] >= CABLE_STABLE_POLLS &&
    performance.now() - cable.lastRun[port] >= CABLE_COOLDOWN_MS
  );
}

/**
 * The test takes the PHY away for about ten seconds: not while a question is refused that might speak
 * against it.
 */
function mayTakePhy(handle: number): boolean {
  const features = capture.featuresGet(handle);
  // An inline tap must react to its PHY at once.
  if (!features || features.InlineMode === 1) return false;
  const generators = capture.pktGenStats(handle);
  return !wasRefused() && !generators?.some(({ running }) => running);
}

/** Energy-efficient Ethernet is a port's own, and no reason to pass over the other one. */
function maySaveEnergy(handle: number, port: PortIndex): boolean {
  const eee = capture.eeeStatus(handle, port);
  return wasRefused() || eee?.Local100BASETX === 1 || eee?.Local1000BASET === 1;
}

const TRIES = 3;
/** A test that fails has taken seconds. What comes back sooner is the refusal of a single call. */
const REFUSED_MS = 500;

async function testPairs(handle: number, port: number): Promise<capture.CableTest | null> {
  for (let tries = 1; ; tries++) {
    const since = performance.now();
    const result = await capture.cableTest1G(handle, port);
    if (result || tries === TRIES || performance.now() - since > REFUSED_MS) return result;
  }
}

async function runTest(cable: AutomaticTests, handle: number, port: PortIndex): Promise<void> {
  cable.armed[port] = false;
  cable.lastRun[port] = performance.now();
  cable.running = true;
  try {
    const result = await testPairs(handle, port);
    if (result) cable.result[port] = { ...result, at: Date.now(), auto: true };
  } finally {
    cable.running = false;
  }
}

/** A test the user asked for; the automatic one of that port waits its full time again. */
export async function manualCableTest(
  entry: UnitEntry,
  handle: number,
  port: number,
): Promise<capture.CableTest | null> {
  const tests = testsOf(entry);
  if (tests.automatic) tests.automatic.lastRun[port ? 1 : 0] = performance.now();
  tests.manual++;
  try {
    return await testPairs(handle, port);
  } finally {
    tests.manual--;
  }
}
