/** The engine started, stopped and watched. */

import { performance } from "node:perf_hooks";
import * as benchlock from "../../../core/benchlock.ts";
import { ENDLESS } from "../../../core/shared/generatorframe.ts";
import * as device from "../../../main/device/index.ts";
import { brief, failed, obstacleOf } from "../../answers.ts";
import { countOf, die, inRange, type Options, portOf, textOf } from "../../args.ts";
import { ending, sleep } from "../../ending.ts";
import { readConfig } from "./framelist.ts";
import { MOST, numberIn } from "./numbers.ts";
import type { Generator, Verb } from "./verb.ts";

export const NOT_STARTED = "the generator would not start";

/** How many frames a run has; 0 when nothing says. */
const framesOf = (opts: Options): number =>
  inRange(opts, "frames", 0, MOST - 1) || inRange(opts, "count", 0, MOST - 1) || 0;

/** The gap of frames without one of their own. */
const gapOf = (opts: Options): number =>
  opts.get("gap") === true ? 0 : (inRange(opts, "gap", 0, MOST) ?? 0);

export const start: Verb = async ({ opts }) => {
  const config = textOf(opts, "config");
  const file = config ? await readConfig(config, portOf(opts)) : null;
  const gap = gapOf(opts) || file?.gap || 0;
  const count = framesOf(opts) || file?.count || ENDLESS;
  return ({ unit, device: generator }) => {
    const started = device.pktgenStart(generator, 0, gap, count);
    const facts = { started, frames: count === ENDLESS ? null : count };
    return { ...brief(unit, started ? "generating" : NOT_STARTED, facts), failed: !started };
  };
};

type Status = ReturnType<typeof device.pktgenStatus>;

const DRAIN_POLL_MS = 5;
const DRAIN_POLLS = 400;

/** Waits until the run is over, or brings none of its frames any more. */
async function drain(generator: Generator["device"], frames: number): Promise<Status> {
  let last: Status = null;
  for (let polls = 0; polls < DRAIN_POLLS; polls++) {
    const now = device.pktgenStatus(generator, 0);
    if (now && now.sent !== last?.sent && now.sent < frames) polls = 0;
    last = now ?? last;
    if (now && !now.running) break;
    await sleep(DRAIN_POLL_MS);
  }
  return last;
}

/**
 * Paced in this one process: runs follow each other sooner than processes could start. With a rate
 * the unit is asked at the end alone, since each question takes it some 14 ms.
 */
export const send: Verb = ({ opts }) => {
  const frames = framesOf(opts) || die("send needs --frames <n> (or --count <n>)");
  const salvos = countOf(opts, "salvos", 1);
  const rate = numberIn(opts, "rate", 0);
  const period = rate > 0 ? 1000 / rate : 0;
  const gap = gapOf(opts);
  return async ({ unit, device: generator }) => {
    const begun = performance.now();
    let fired = 0;
    let last: Status = null;
    try {
      while (fired < salvos) {
        const next = performance.now() + period;
        if (benchlock.heldElsewhere(unit.mac)) return failed(unit, benchlock.GENERATOR_TAKEN);
        if (!device.pktgenStart(generator, 0, gap, frames)) return failed(unit, NOT_STARTED);
        fired += 1;
        if (period === 0 || fired === salvos) last = await drain(generator, frames);
        else await sleep(Math.max(0, next - performance.now()));
      }
    } finally {
      if (ending.aborted && !benchlock.heldElsewhere(unit.mac)) device.pktgenStop(generator, 0);
    }
    const obstacle = obstacleOf(unit);
    if (obstacle) return failed(unit, obstacle);
    const seconds = (performance.now() - begun) / 1000;
    const sent = last?.sent ?? null;
    const what = `${fired} salvo${fired === 1 ? "" : "s"} of ${frames} in ${seconds.toFixed(1)} s`;
    // One that still runs waits for its second, or for its next frame.
    const cut = last !== null && !last.running && last.sent < frames;
    if (cut) console.error("the last salvo was cut short: another program uses this generator");
    return {
      ...brief(unit, `${what}, ${sent ?? "?"} sent`, { salvos: fired, frames, seconds, sent }),
      failed: cut,
    };
  };
};

export const STILL_RUNS = "the generator would not stop";

/** Answers whether nothing is sent any more: an engine that is idle anyway may refuse. */
export const halt = (generator: Generator["device"]): boolean =>
  device.pktgenStop(generator, 0) || device.pktgenStatus(generator, 0)?.running === false;

export const stop: Verb =
  () =>
  ({ unit, device: generator }) =>
    halt(generator) ? brief(unit, "stopped", { stopped: true }) : failed(unit, STILL_RUNS);

export const status: Verb =
  () =>
  ({ unit, device: generator }) => {
    const now = device.pktgenStatus(generator, 0);
    const what = now ? `${now.running ? "running" : "idle"}, ${now.sent} sent` : "no answer";
    const facts = { running: now?.running ?? false, sent: now?.sent ?? null };
    return { ...brief(unit, what, facts), failed: !now };
  };
