/** Frame lists on their way into the unit, which keeps them when the command is over. */

import { ENDLESS, ROUTE_A, ROUTE_B, ROUTE_PER_FRAME } from "../../../core/shared/generatorframe.ts";
import * as device from "../../../main/device/index.ts";
import { brief } from "../../answers.ts";
import { refuseUnread } from "../../strays.ts";
import { LIST, type ListedFrame, readTable, type Table } from "./framelist.ts";
import { numberIn } from "./numbers.ts";
import { endProfile, hasProfile, tellProfile } from "./profile.ts";
import { isRunning, NOT_STARTED } from "./running.ts";
import { gapsText, oneGigPorts, shapeFrames, withIdle } from "./shares.ts";
import type { Generator, Verb } from "./verb.ts";

export const NOT_ROUTED = "the device refused their ports: frames would leave by the wrong one";

/** Whether each frame leaves by its port from now on. Older units send all of them by one. */
export function route(generator: device.Device, frames: Table): boolean {
  if (device.pktgenRoute(generator, ROUTE_PER_FRAME)) return true;
  const [port, other] = new Set(frames.map((frame) => (frame.port ? ROUTE_B : ROUTE_A)));
  return port !== undefined && other === undefined && device.pktgenRoute(generator, port);
}

// With which gap and for how many frames it ran, the unit does not tell.
const STOPPED = "the generator ran and has stopped for this: 'pktgen start' goes on";

/** The list as the unit sends it; tells what overrules it. */
function prepare(held: Generator, table: readonly ListedFrame[]): Table {
  tellProfile(held);
  return withIdle(table, oneGigPorts(held.unit));
}

export const load: Verb = async ({ opts }) => {
  refuseUnread(opts, "pktgen load", LIST);
  const table = await readTable(opts);
  return (held) => {
    const { unit, device: generator } = held;
    const ran = isRunning(held);
    const frames = prepare(held, table);
    const loaded = device.pktgenLoad(generator, 0, frames);
    if (ran && loaded) console.error(STOPPED);
    const routed = loaded && route(generator, frames);
    const result = loaded ? (routed ? "" : `, but ${NOT_ROUTED}`) : " (FAILED)";
    const facts = { loaded, routed, frames: frames.length };
    return {
      ...brief(unit, `${frames.length} frames loaded${result}`, facts),
      failed: !loaded || !routed,
    };
  };
};

/**
 * Changes gaps, modifiers and ports alone, as long as the unit sends the frames: their bytes take
 * seconds. An idle one may have been without power since it got them, and gets them and its route
 * again. Other frames are loaded as by `load`.
 */
function renew(generator: device.Device, frames: Table, running: boolean) {
  const untouched = device.holdsFrames(generator, frames);
  const loaded = device.pktgenLoad(generator, 0, frames, !running);
  const reroute = () =>
    untouched ? running || device.pktgenRouteAgain(generator) : route(generator, frames);
  return { untouched, loaded, renewed: loaded && reroute() };
}

export const update: Verb = async ({ opts }) => {
  refuseUnread(opts, "pktgen update", LIST);
  const table = await readTable(opts);
  return (held) => {
    const ran = isRunning(held);
    const frames = prepare(held, table);
    const { untouched, loaded, renewed: updated } = renew(held.device, frames, ran);
    if (ran && loaded) console.error(STOPPED);
    const bytes = untouched
      ? "frame bytes untouched"
      : "the device held other frames: loaded whole";
    const what = `descriptors of ${frames.length} frame(s) updated (${updated ? bytes : "FAILED"})`;
    return { ...brief(held.unit, what, { updated, frames: frames.length }), failed: !updated };
  };
};

/** The loaded list at another share of the link. Rewriting its gaps stops the engine for a moment. */
export const shape: Verb = async ({ opts }) => {
  refuseUnread(opts, "pktgen shape", `${LIST} percent jitter`);
  const percent = numberIn(opts, "percent", 10);
  const jitter = numberIn(opts, "jitter", 0);
  const table = await readTable(opts);
  const spread = opts.has("jitter") ? `, jitter ${opts.get("jitter")}%` : "";
  const share = `${opts.get("percent") ?? percent}% of the link${spread}`;
  return (held) => {
    const { unit, device: generator } = held;
    const frames = shapeFrames(table, percent, jitter, oneGigPorts(unit));
    const [{ gapWords, gapMaxWords } = {}] = frames;
    const what = `${share} - gap ${gapsText(frames, " to ")} words`;
    const running = isRunning(held);
    const profiled = hasProfile(held);
    // The profile ends once the new gaps are there: the old ones may be none.
    const shaped = renew(generator, frames, running).renewed && (!profiled || endProfile(held));
    const goesOn = !running || (shaped && device.pktgenStart(generator, 0, 0, ENDLESS));
    if (running && goesOn) {
      console.error(
        "the generator runs until it is stopped: the device tells no count to go on with",
      );
    }
    const result = shaped ? (goesOn ? "" : `, but ${NOT_STARTED}`) : " (FAILED)";
    return {
      ...brief(unit, what + result, { shaped, percent, jitter, gapWords, gapMaxWords, running }),
      failed: !shaped || !goesOn,
    };
  };
};
