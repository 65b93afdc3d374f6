/**
 * Runs of so many frames each, one behind the other. They are paced in this one process: runs follow
 * each other sooner than processes could start.
 */

import { performance } from "node:perf_hooks";
import * as benchlock from "../../../core/benchlock.ts";
import * as capture from "../../../main/capture.ts";
import * as device from "../../../main/device/index.ts";
import { brief, failed, obstacleOf } from "../../answers.ts";
import { countOf, die } from "../../args.ts";
import { ending, sleep } from "../../ending.ts";
import { refuseUnread } from "../../strays.ts";
import { numberIn } from "./numbers.ts";
import { tellProfile } from "./profile.ts";
import { framesOf, gapOf, isOnSeconds, isRunning, NOTHING_STARTED } from "./running.ts";
import type { Generator, Verb } from "./verb.ts";

interface Salvos {
  readonly frames: number;
  readonly salvos: number;
  readonly gap: number;
  /** From one start to the next, in ms; 0 for as soon as the one before is out. */
  readonly period: number;
}

/** Why nothing more goes out, or what the unit counted since its last start and should have. */
type Outcome = string | { fired: number; sent: number | null; wanted: number };

type Status = NonNullable<ReturnType<typeof device.pktgenStatus>>;

const POLL_MS = 5;
/** A unit that does not answer for so long is no longer waited for. */
const PATIENCE_MS = 2000;

/** Asks for the engine's state until it is the one meant; null when the unit stops answering. */
async function follow(
  generator: Generator["device"],
  isMeant: (now: Status) => boolean,
): Promise<Status | null> {
  let answered = performance.now();
  while (performance.now() - answered < PATIENCE_MS) {
    const now = device.pktgenStatus(generator, 0);
    if (now && isMeant(now)) return now;
    if (now) answered = performance.now();
    await sleep(POLL_MS);
  }
  return null;
}

async function restsWithin(generator: Generator, ms: number): Promise<boolean> {
  if (!isRunning(generator)) return true;
  await sleep(ms);
  return !isRunning(generator);
}

const OVERLAP =
  "a salvo takes longer than --rate leaves it: each start would cut off the salvo before";

async function fire(held: Generator, { frames, salvos, gap, period }: Salvos): Promise<Outcome> {
  const { unit, device: generator } = held;
  for (let fired = 1; ; fired++) {
    const begun = performance.now();
    if (benchlock.heldElsewhere(unit.mac)) return benchlock.GENERATOR_TAKEN;
    if (!device.pktgenStart(generator, 0, gap, frames)) return NOTHING_STARTED;
    const startTook = performance.now() - begun;
    if (period === 0 || fired === salvos) {
      // More frames than were ordered are another program's.
      const isOut = ({ running, sent }: Status) => !running || sent > frames;
      const sent = (await follow(generator, isOut))?.sent ?? null;
      if (fired === salvos || sent !== frames) return { fired, sent, wanted: frames };
    } else {
      await sleep(Math.max(0, begun + period - performance.now()));
      // Asked behind the first alone, as each question takes the unit some 14 ms. The next start takes
      // its time, too, before it cuts anything off.
      if (fired === 1 && !(await restsWithin(held, startTook))) {
        device.pktgenStop(generator, 0);
        return OVERLAP;
      }
    }
  }
}

const SECOND_MS = 5000;
const NO_SECOND = "no second came to start on: 'pktgen pps' tells what the device has";

/** With runs on the second, the unit starts the same one anew each second until it is stopped. */
async function fireOnSeconds(held: Generator, { frames, salvos, gap }: Salvos): Promise<Outcome> {
  const { unit, device: generator } = held;
  if (benchlock.heldElsewhere(unit.mac)) return benchlock.GENERATOR_TAKEN;
  if (!device.pktgenStart(generator, 0, gap, frames)) return NOTHING_STARTED;
  let came = performance.now();
  let seconds = 0;
  const waitsInVain = () => {
    const now = capture.pktgenPps(unit.handle);
    if (!now) return false;
    // One is missed while a salvo takes longer than a second.
    const counted = now.taken + now.missed;
    if (counted === seconds) return performance.now() - came > SECOND_MS;
    came = performance.now();
    seconds = counted;
    return false;
  };
  const wanted = frames * salvos;
  let sent = 0;
  const last = await follow(generator, (now) => {
    sent = now.sent;
    if (!now.running || sent >= wanted) return true;
    // The last salvo waits for no second, and has to be stopped before the next.
    return sent <= wanted - frames && waitsInVain();
  });
  device.pktgenStop(generator, 0);
  if (last?.running && sent < wanted) return NO_SECOND;
  // It may have begun the next one meanwhile.
  sent = Math.max(sent, device.pktgenStatus(generator, 0)?.sent ?? 0);
  return { fired: Math.ceil(sent / frames), sent: last && sent, wanted };
}

/** Why what went out is not what was ordered; null when it is. */
function faultOf(sent: number | null, wanted: number, onSeconds: boolean): string | null {
  if (sent === wanted) return null;
  if (sent === null) return "the device stopped answering";
  return onSeconds && sent > wanted
    ? "the next second began before the generator had stopped"
    : "the last salvo was cut short: another program uses this generator";
}

export const send: Verb = ({ opts }) => {
  refuseUnread(opts, "pktgen send", "frames count gap salvos rate");
  const frames = framesOf(opts) || die("send needs --frames <n> (or --count <n>)");
  const salvos = countOf(opts, "salvos", 1);
  const rate = numberIn(opts, "rate", 0);
  const order = { frames, salvos, gap: gapOf(opts), period: rate > 0 ? 1000 / rate : 0 };
  return async (generator) => {
    const { unit } = generator;
    if (order.gap > 0) tellProfile(generator);
    const onSeconds = isOnSeconds(generator);
    if (onSeconds && rate > 0) {
      console.error("--rate has no say: each second starts a salvo, as 'pktgen pps' is on");
    }
    const begun = performance.now();
    let outcome: Outcome;
    try {
      outcome = await (onSeconds ? fireOnSeconds : fire)(generator, order);
    } finally {
      if (ending.aborted && !benchlock.heldElsewhere(unit.mac)) {
        device.pktgenStop(generator.device, 0);
      }
    }
    if (typeof outcome === "string") return failed(unit, outcome);
    const obstacle = obstacleOf(unit);
    if (obstacle) return failed(unit, obstacle);
    const seconds = (performance.now() - begun) / 1000;
    const { fired, sent, wanted } = outcome;
    const fault = faultOf(sent, wanted, onSeconds);
    if (fault) console.error(fault);
    const what = `${fired} salvo${fired === 1 ? "" : "s"} of ${frames} in ${seconds.toFixed(1)} s`;
    return {
      ...brief(unit, `${what}, ${sent ?? "?"} sent`, { salvos: fired, frames, seconds, sent }),
      failed: fault !== null,
    };
  };
};
