/** The unit's frame generator, for the rounds that account for every frame it sends. */

import { runsGenerator } from "../../core/describe.ts";
import { FPGA_KINDS } from "../../core/shared/bitstreams.ts";
import { ROUTE_PER_FRAME } from "../../core/shared/generatorframe.ts";
import type { PortIndex } from "../../core/shared/ports.ts";
import { wording } from "../../core/shared/wording.ts";
import { insist } from "../capture/refusals.ts";
import * as device from "../device/index.ts";
import { build, roundTag, shape } from "../frames.ts";
import type { SelfTest, TestedUnit } from "./engine.ts";
import type { TestRun } from "./testrun.ts";

/** The generator's datapath, whatever the line in front of it runs at. */
export const DATAPATH_MBPS = 10_000;
/** What the capture path carries with ease: a frame lost at this rate is a fault. */
const SAFE_MBPS = 100;
const SAFE_DIVISOR = DATAPATH_MBPS / SAFE_MBPS;

/** The idle words after a frame, so that both together take so many times the frame's own time. */
const gapFor = (wireLength: number, divisor: number): number =>
  Math.max(1, Math.ceil(wireLength / 8) * (divisor - 1));

const FPGA_GENERATOR = 336;
/** Before it the whole table leaves by the same port. */
const FPGA_FRAME_ROUTES = 421;

export function canGenerate({ info, device: unit }: TestedUnit): boolean {
  const fpga = info.fpga ?? 0;
  if (!info.tenG || fpga < FPGA_GENERATOR) return false;
  return fpga < FPGA_KINDS || runsGenerator(unit) !== false;
}

/** Whether one table can send from both ports. */
export const routesFrames = ({ entry }: SelfTest): boolean =>
  (entry.info.fpga ?? 0) >= FPGA_FRAME_ROUTES;

interface Row {
  readonly data: Uint8Array;
  readonly port: PortIndex;
}

/** A run that was stopped before it sent anything has nothing of the generator to give back. */
function keepGenerator(test: SelfTest): void {
  const { dev } = test;
  const route = device.pktgenRouteGet(dev);
  if (route !== null) test.onExit("generator routing", () => device.pktgenRoute(dev, route));
  test.onExit("generator", () => device.pktgenStop(dev, 0));
  test.onExit("generator table", () => device.pktgenEmpty(dev));
}

/**
 * Loads the frames, each with the gap that makes the generator so much slower than its datapath. None of
 * them stays in the unit: whoever starts it next would send them.
 */
export function loadRows(test: SelfTest, rows: readonly Row[], divisor: number): boolean {
  if (!test.hasLoaded) keepGenerator(test);
  test.hasLoaded = true;
  const table = rows.map(({ data, port }) => ({
    data,
    port,
    gapWords: gapFor(data.length + 4, divisor),
  }));
  return insist(() => device.pktgenLoad(test.dev, 0, table));
}

/** Has the frames leave by the port that each was loaded for. */
export const routeRows = (test: SelfTest, [first]: readonly Row[]): boolean =>
  device.pktgenRoute(test.dev, routesFrames(test) ? ROUTE_PER_FRAME : 1 << (first?.port ?? 0));

interface Load {
  readonly setId: string;
  readonly outPort?: PortIndex;
  /** Every second frame leaves by the other port. */
  readonly alternate?: boolean;
  readonly divisor?: number;
}

/** The cycle of frames that the generator was loaded with. */
interface LoadedRound {
  readonly templates: readonly Buffer[];
  /** What each of them begins with, and no frame of another round. */
  readonly tag: Buffer;
  /** Frames of a cycle that the unit counts as under 64 bytes, and as over 1518. */
  readonly undersize: number;
  readonly oversize: number;
}

/** Loads a frame set anew; null when the generator would not take it. */
export function loadFrames(
  test: SelfTest,
  r: TestRun,
  { setId, outPort = 0, alternate = false, divisor = SAFE_DIVISOR }: Load,
): LoadedRound | null {
  const round = ++test.round;
  const templates = build(setId, { mac: test.entry.info.mac, round }) ?? [];
  const rows = templates.map((data, i) => ({
    data,
    port: alternate ? ((i % 2) as PortIndex) : outPort,
  }));
  if (!r.check(wording("the generator accepts the frame table"), loadRows(test, rows, divisor))) {
    return null;
  }
  const routing = routesFrames(test) ? "per-frame routing" : "the port to send from";
  if (!r.check(`the generator accepts ${routing}`, routeRows(test, rows))) return null;
  const { undersize = 0, oversize = 0 } = shape(setId) ?? {};
  return { templates, tag: roundTag(round), undersize, oversize };
}

/**
 * Starts sending so many frames. Each has its own gap, so the engine's is never used. A generator that
 * did not start still tells the count of the round before.
 */
export function startSending(test: SelfTest, count: number, divisor = SAFE_DIVISOR): void {
  if (device.pktgenStart(test.dev, 0, gapFor(1024, divisor), count)) return;
  throw new Error(wording("the generator would not start"));
}
